/** How far an update of the application has come. */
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
  /** The system asks an administrator before it installs. */
  authRequired: boolean
  /** The user has refused that for the version on offer. */
  authDeclined: boolean
  /** This update cannot be put in place of the old version: the user installs it by hand. */
  reinstallRequired: boolean
  /** The application runs from a place where nothing can be replaced. */
  readOnlyVolume: boolean
}>
