import { foldLabel } from '#renderer/components/listbox-keys.ts'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'

type Country = Readonly<{ countryCode: string; name: string }>

/** The country's name in the language of the UI, or else the name in the server's list. */
export const holidayCountryName = (
  code: string,
  countries: readonly Country[],
  locale = uiLocale(),
): string =>
  regionName(code, locale) ?? countries.find(({ countryCode }) => countryCode === code)?.name ?? code

const regionName = (code: string, locale: string): string | undefined => {
  try {
    const name = new Intl.DisplayNames(locale, { type: 'region' }).of(code)
    return name === code ? undefined : name
  } catch {
    // Not every code in the list has the form of a region.
    return undefined
  }
}

/** The countries that match a search, sorted by name. The server's own names match too. */
export const countryOptions = (countries: readonly Country[], query: string, locale = uiLocale()) => {
  const wanted = foldLabel(query.trim())
  const { compare } = new Intl.Collator(locale)
  return countries
    .map(({ countryCode, name }) => ({
      value: countryCode,
      label: holidayCountryName(countryCode, countries, locale),
      name,
    }))
    .filter(({ label, name }) => [label, name].some(text => foldLabel(text).includes(wanted)))
    .toSorted((one, other) => compare(one.label, other.label))
}
