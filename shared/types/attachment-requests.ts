/** A file of a message. With `storageUrl` it is a stored file that belongs to no message yet. */
export type AttachmentRequest = Readonly<{
  accountId: string
  messageId: string
  attachmentId: string
  filename: string
  storageUrl?: string | null
  /** The event to which the file is attached. */
  calendarEvent?: Readonly<{ accountEmail: string; eventId: string }> | null
}>

/** A program on this machine that opens files. */
export type OpenWithChoice = Readonly<{
  path: string
  name: string
  /** Whether the user last chose this program for this kind of file. */
  preferred: boolean
}>
