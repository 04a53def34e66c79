// The public holidays of a few countries in any year. A holiday that falls on a weekend is not moved.

type DayIn = (year: number) => Temporal.PlainDate

/**
 * The day is a function of the year and not a date, so one entry serves any year.
 */
export type SampleHoliday = Readonly<{
  day: DayIn
  name: string
  localName: string
  /** Set for a holiday that only some regions of the country have. */
  isRegional?: boolean
}>

/**
 * Weekday numbers as Temporal counts them, from Monday as 1 to Sunday as 7.
 */
const [MONDAY, THURSDAY] = [1, 4]

/**
 * Temporal clamps an impossible day by default, so on(2, 29) would give 28 February in a common
 * year instead of failing.
 */
const on =
  (month: number, day: number): DayIn =>
  year =>
    Temporal.PlainDate.from({ year, month, day })

/** Returns the first such weekday on or after a day of the year. */
const from =
  (weekday: number, month: number, day: number): DayIn =>
  year => {
    const start = on(month, day)(year)
    // Adding 7 before the remainder keeps the step between 0 and 6. For Labor Day 2024, 1
    // September is a Sunday: (1 - 7 + 7) % 7 = 1, which gives Monday the 2nd. The start day
    // selects the week: 1 finds the first such weekday of a month, 8 the second, 15 the third, 22
    // the fourth, and 25 the last one in a month of 31 days.
    return start.add({ days: (weekday - start.dayOfWeek + 7) % 7 })
  }

/** Returns the day this many days after Easter Sunday in the Gregorian calendar. */
const easter =
  (days: number): DayIn =>
  year => {
    const century = Math.floor(year / 100)
    // Corrects the 19-year moon cycle for the leap days that the Gregorian calendar drops and for
    // the slow drift of the cycle itself. It changes only with the century: for 20xx it is 20 - 5
    // - 6 = 9.
    const moonShift = century - Math.floor(century / 4) - Math.floor((8 * century + 13) / 25)
    // The days from 21 March to the Easter full moon, from 0 to 29. For 2025, year % 19 is 11, so
    // (209 + 9 + 15) % 30 = 23, which is 13 April.
    const moonAge = (19 * (year % 19) + moonShift + 15) % 30
    // These cases move the full moon one day earlier, so that it is never after 18 April and
    // Easter never after 25 April. In 1981 the value is 29: the full moon becomes Saturday 18
    // April and Easter the 19th. Without the correction, Easter would be the 26th.
    const isLate = moonAge === 29 || (moonAge === 28 && year % 19 > 10)
    const fullMoon = on(3, 21)(year).add({ days: moonAge - (isLate ? 1 : 0) })
    // Easter is the Sunday strictly after the full moon. If that is itself a Sunday, as on 13
    // April 2025, 7 % 7 = 0 and a whole week is added, which gives 20 April.
    return fullMoon.add({ days: 7 - (fullMoon.dayOfWeek % 7) + days })
  }

/**
 * The local name falls back to the English one, which is why the British and American entries give
 * only one name.
 */
const holiday = (day: DayIn, name: string, localName = name): SampleHoliday => ({ day, name, localName })
const regional = (day: DayIn, name: string, localName = name): SampleHoliday => ({
  ...holiday(day, name, localName),
  isRegional: true,
})

/**
 * Holidays by country code. The order within a country is not sorted by date for every year,
 * because the Easter-based days move among the fixed ones: in 2008 Ascension Day was on 1 May,
 * before the French holiday of 8 May that is listed ahead of it. Code that needs the order has to
 * sort the computed days.
 */
export const SAMPLE_HOLIDAYS: Readonly<
  Record<string, Readonly<{ country: string; holidays: readonly SampleHoliday[] }>>
> = {
  DE: {
    country: 'Germany',
    holidays: [
      holiday(on(1, 1), 'New Year’s Day', 'Neujahr'),
      regional(on(1, 6), 'Epiphany', 'Heilige Drei Könige'),
      holiday(easter(-2), 'Good Friday', 'Karfreitag'),
      holiday(easter(1), 'Easter Monday', 'Ostermontag'),
      holiday(on(5, 1), 'Labour Day', 'Tag der Arbeit'),
      holiday(easter(39), 'Ascension Day', 'Christi Himmelfahrt'),
      holiday(easter(50), 'Whit Monday', 'Pfingstmontag'),
      regional(easter(60), 'Corpus Christi', 'Fronleichnam'),
      holiday(on(10, 3), 'German Unity Day', 'Tag der Deutschen Einheit'),
      regional(on(10, 31), 'Reformation Day', 'Reformationstag'),
      holiday(on(12, 25), 'Christmas Day', 'Erster Weihnachtstag'),
      holiday(on(12, 26), 'St. Stephen’s Day', 'Zweiter Weihnachtstag'),
    ],
  },
  FR: {
    country: 'France',
    holidays: [
      holiday(on(1, 1), 'New Year’s Day', 'Jour de l’an'),
      holiday(easter(1), 'Easter Monday', 'Lundi de Pâques'),
      holiday(on(5, 1), 'Labour Day', 'Fête du Travail'),
      holiday(on(5, 8), 'Victory in Europe Day', 'Victoire 1945'),
      holiday(easter(39), 'Ascension Day', 'Ascension'),
      holiday(easter(50), 'Whit Monday', 'Lundi de Pentecôte'),
      holiday(on(7, 14), 'Bastille Day', 'Fête nationale'),
      holiday(on(8, 15), 'Assumption Day', 'Assomption'),
      holiday(on(11, 1), 'All Saints’ Day', 'Toussaint'),
      holiday(on(11, 11), 'Armistice Day', 'Armistice 1918'),
      holiday(on(12, 25), 'Christmas Day', 'Noël'),
    ],
  },
  GB: {
    country: 'United Kingdom',
    holidays: [
      holiday(on(1, 1), 'New Year’s Day'),
      regional(on(3, 17), 'Saint Patrick’s Day'),
      holiday(easter(-2), 'Good Friday'),
      regional(easter(1), 'Easter Monday'),
      holiday(from(MONDAY, 5, 1), 'Early May Bank Holiday'),
      holiday(from(MONDAY, 5, 25), 'Spring Bank Holiday'),
      regional(from(MONDAY, 8, 25), 'Summer Bank Holiday'),
      holiday(on(12, 25), 'Christmas Day'),
      holiday(on(12, 26), 'Boxing Day'),
    ],
  },
  NO: {
    country: 'Norway',
    holidays: [
      holiday(on(1, 1), 'New Year’s Day', 'Første nyttårsdag'),
      holiday(easter(-3), 'Maundy Thursday', 'Skjærtorsdag'),
      holiday(easter(-2), 'Good Friday', 'Langfredag'),
      holiday(easter(0), 'Easter Sunday', 'Første påskedag'),
      holiday(easter(1), 'Easter Monday', 'Andre påskedag'),
      holiday(on(5, 1), 'Labour Day', 'Arbeidernes dag'),
      holiday(on(5, 17), 'Constitution Day', 'Grunnlovsdagen'),
      holiday(easter(39), 'Ascension Day', 'Kristi himmelfartsdag'),
      holiday(easter(49), 'Pentecost', 'Første pinsedag'),
      holiday(easter(50), 'Whit Monday', 'Andre pinsedag'),
      holiday(on(12, 25), 'Christmas Day', 'Første juledag'),
      holiday(on(12, 26), 'St. Stephen’s Day', 'Andre juledag'),
    ],
  },
  US: {
    country: 'United States',
    holidays: [
      holiday(on(1, 1), 'New Year’s Day'),
      holiday(from(MONDAY, 1, 15), 'Martin Luther King, Jr. Day'),
      holiday(from(MONDAY, 2, 15), 'Washington’s Birthday'),
      holiday(from(MONDAY, 5, 25), 'Memorial Day'),
      holiday(on(6, 19), 'Juneteenth'),
      holiday(on(7, 4), 'Independence Day'),
      holiday(from(MONDAY, 9, 1), 'Labor Day'),
      regional(from(MONDAY, 10, 8), 'Columbus Day'),
      holiday(on(11, 11), 'Veterans Day'),
      holiday(from(THURSDAY, 11, 22), 'Thanksgiving Day'),
      holiday(on(12, 25), 'Christmas Day'),
    ],
  },
}
