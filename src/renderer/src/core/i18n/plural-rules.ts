// Which form of a text goes with a count, in languages with three: "1 письмо | 2 письма | 5 писем".

type PluralRule = (count: number, forms: number, ownRule?: PluralRule) => number

const ONE = 0
const FEW = 1
const MANY = 2

const lastDigits = (count: number) => {
  const whole = Math.trunc(Math.abs(count))
  return { whole, last: whole % 10, lastTwo: whole % 100 }
}

const isFew = (count: number): boolean => {
  const { last, lastTwo } = lastDigits(count)
  return last >= 2 && last <= 4 && (lastTwo < 12 || lastTwo > 14)
}

/** A text that has not been given all three forms follows the rule of English. */
const withThreeForms =
  (rule: (count: number) => number): PluralRule =>
  (count, forms, ownRule) => {
    if (forms === 3) return rule(count)
    if (ownRule) return ownRule(count, forms)
    const size = Math.abs(count)
    return forms === 2 ? Number(size !== 1) : Math.min(size, 2)
  }

export const russianPluralIndex = withThreeForms(count => {
  const { last, lastTwo } = lastDigits(count)
  if (last === 1 && lastTwo !== 11) return ONE
  return isFew(count) ? FEW : MANY
})

export const polishPluralIndex = withThreeForms(count => {
  if (lastDigits(count).whole === 1) return ONE
  return isFew(count) ? FEW : MANY
})

export const PLURAL_RULES = { 'ru-RU': russianPluralIndex, 'pl-PL': polishPluralIndex } as const
