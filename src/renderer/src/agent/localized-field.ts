/** Chooses the text for a locale. A regional locale without a text of its own uses the one of its language. */
export const resolveLocalizedField = (
  base: string,
  texts: Readonly<Record<string, string>> | null,
  locale: string,
): string => texts?.[locale] || texts?.[new Intl.Locale(locale).language] || base
