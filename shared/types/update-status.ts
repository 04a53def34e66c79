/** Progress of an update of the application. */
export type UpdateStatus = Readonly<{
  checking: boolean
  available: boolean
  version?: string
  downloading: boolean
  /** From 0 to 100. */
  progress: number
  downloaded: boolean
  installing: boolean
  error?: string
  /** Whether the system asks for an administrator before it installs. */
  authRequired: boolean
  /** Whether the user has refused that for the offered version. */
  authDeclined: boolean
  /** Whether the update cannot replace the old version, so that the user has to install it by hand. */
  reinstallRequired: boolean
  /** Whether the application runs from a place where nothing can be replaced. */
  readOnlyVolume: boolean
}>
