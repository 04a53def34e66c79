// People who can be written to: those of the address book on this device, and those of the providers' directories.

/** What both sources tell. Where they know no name, they make one from the address. */
export type FoundContact = Readonly<{ email: string; displayName: string; photoUrl: string | null }>

export type ContactQuery = Readonly<{
  /** Matches anywhere in a name or an address. */
  prefix: string
  limit?: number
  withPhotos?: boolean
}>

export type DirectoryQuery = Readonly<{
  query: string
  limit?: number | undefined
  /** Absent asks the directories of all accounts. */
  accountIds?: readonly string[] | undefined
}>
