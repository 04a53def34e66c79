import type { PublicSession } from '#shared/types/session.ts'

/** Returns at most two capital letters for the avatar of the signed-in user. */
export const viriroroInitials = ({ userName, email }: Pick<PublicSession, 'userName' | 'email'>): string => {
  const text = (userName.trim() || email).trim() || '?'
  const words = text.split(/[\s@._-]+/).filter(Boolean)
  const letters = words.length > 1 ? words.slice(0, 2).map(firstLetterOf) : [...text].slice(0, 2)
  return letters.join('').toUpperCase()
}

const firstLetterOf = (word: string): string => [...word][0] ?? ''
