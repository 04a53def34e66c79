// What people write in one language. Texts may hold {month}, {nextMonth}, {weekday}, {number} and {project}.
// They are sent on any day of the year, so they name no season, and a month may begin with a vowel.

export type Language = Readonly<{
  /** For names of months and the form of dates. */
  locale: string
  /** Full name, how colleagues say it, mailbox. */
  people: readonly (readonly [name: string, shortName: string, mailbox: string])[]
  /** With {name}. */
  greeting: string
  closing: string
  /** Line above a quoted message, with {date} and {name}. */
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

/** Mail of a company: name and mailbox of the sender come with it. */
export type Sent = Written & Readonly<{ sender: readonly [name: string, address: string] }>
