// People to whom the user can write: from the address book on this device, and from the providers'
// directories.

/** A contact from either source. Where it knows no name, it makes one from the address. */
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
  /** When absent, the directories of all accounts are searched. */
  accountIds?: readonly string[] | undefined
}>
