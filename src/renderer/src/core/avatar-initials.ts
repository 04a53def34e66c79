/** The first two letters of the name, else of the address. */
export const avatarInitials = (address: string, name = ''): string => {
  const text = name.trim() || address.split('@', 1).join('')
  return [...text].slice(0, 2).join('').toUpperCase()
}
