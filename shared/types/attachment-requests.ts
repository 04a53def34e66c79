/** A file of a message, or with `storageUrl` one that is stored and belongs to no message yet. */
export type AttachmentRequest = Readonly<{
  accountId: string
  messageId: string
  attachmentId: string
  filename: string
  storageUrl?: string | null
  /** The event that carries the file. */
  calendarEvent?: Readonly<{ accountEmail: string; eventId: string }> | null
}>

/** A program of the machine that opens files. */
export type OpenWithChoice = Readonly<{
  path: string
  name: string
  /** It is the one that the user last chose for this kind of file. */
  preferred: boolean
}>
