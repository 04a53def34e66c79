import { parseContact } from '#shared/mail/recipients.ts'

/** Returns the colour of a contact or a name. The style of avatars mixes readable shades of it for each theme. */
export const avatarColor = (raw: string): string => parseContact(raw).color

export const avatarInitial = (raw: string): string => parseContact(raw).initial
