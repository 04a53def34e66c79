/** In a locale that has no text of its own, the one of its language serves. */
export const resolveLocalizedField = (
  base: string,
  texts: Readonly<Record<string, string>> | null,
  locale: string,
): string => texts?.[locale] || texts?.[new Intl.Locale(locale).language] || base
