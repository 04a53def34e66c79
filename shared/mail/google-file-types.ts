export const GOOGLE_FOLDER_TYPE = 'application/vnd.google-apps.folder'

const WITHOUT_EXPORT = new Set(
  ['form', 'site', 'map', 'script', 'shortcut'].map(kind => `application/vnd.google-apps.${kind}`),
)

/** Google's own documents have no bytes. Most can be exported as a file; these cannot, so no message can carry them. */
export const isGoogleTypeWithoutExport = (mimeType: string | undefined): boolean =>
  mimeType !== undefined && WITHOUT_EXPORT.has(mimeType)
