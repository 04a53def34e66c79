const COLORS = ['#b4533c', '#2f7d6b', '#4a5fb0', '#8a6a1f', '#7a4a8f', '#3f6f8f']

/** Returns a person's profile picture as a URL. Half of the people have none. */
export const portraitOf = (address: string): string | undefined => {
  const number = [...address].reduce((sum, letter) => sum + (letter.codePointAt(0) ?? 0), 0)
  if (number % 2 === 1) return undefined
  const color = COLORS[(number / 2) % COLORS.length]
  const figure = '<circle cx="20" cy="15" r="8"/><path d="M4 40a16 14 0 0 1 32 0Z"/>'
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40" viewBox="0 0 40 40"><path fill="${color}" d="M0 0h40v40H0Z"/><g fill="#f3e9dc">${figure}</g></svg>`
  return `data:image/svg+xml;base64,${btoa(picture)}`
}
