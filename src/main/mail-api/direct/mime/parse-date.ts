/** Broken mailers write years such as 0102. */
export const parseDate = (value: Date | string): string | undefined => {
  const date = new Date(value)
  const year = date.getUTCFullYear()
  return year >= 1970 && year <= 9999 ? date.toISOString() : undefined
}
