// The texts of sample mail in one language. They may contain {month}, {nextMonth}, {weekday}, {number} and
// {project}. They are used on any day of the year, so they name no season, and must also read well when a
// month begins with a vowel.

export type Language = Readonly<{
  /** The locale for dates and the names of months. */
  locale: string
  /**
   * People with their full name, the name that colleagues use, and the part of their address before the @.
   */
  people: readonly (readonly [name: string, shortName: string, mailbox: string])[]
  /** The greeting, which contains {name}. */
  greeting: string
  closing: string
  /** The line above a quoted message, which contains {date} and {name}. */
  quoteLine: string
  replyPrefix: string
  conversations: readonly Written[]
  replies: readonly string[]
  newsletters: readonly Sent[]
  receipts: readonly Sent[]
  notices: readonly Sent[]
  meetings: readonly Written[]
}>

type Written = Readonly<{ subject: string; text: string }>

/** Mail from a company, with the name and the address of the sender. */
export type Sent = Written & Readonly<{ sender: readonly [name: string, address: string] }>
