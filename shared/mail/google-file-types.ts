export const GOOGLE_FOLDER_TYPE = 'application/vnd.google-apps.folder'

const WITHOUT_EXPORT = new Set(
  ['form', 'site', 'map', 'script', 'shortcut'].map(kind => `application/vnd.google-apps.${kind}`),
)

/**
 * Whether a Google document can't be exported. Google's own documents have no bytes; most are exported as a
 * file, but no message can carry these.
 */
export const isGoogleTypeWithoutExport = (mimeType: string | undefined): boolean =>
  mimeType !== undefined && WITHOUT_EXPORT.has(mimeType)
