/** The paths that a search for files has found. */
export const searchMatches = (result: string): readonly string[] => {
  const found = result.trim()
  if (/^no\s+files?\s+found\.?$/i.test(found)) return []
  return found
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
}
