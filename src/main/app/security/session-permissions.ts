import type { WebSession } from '#platform/browser/web-session.ts'

/** Dictation needs the microphone. A camera is never needed, and only the UI itself may ask where the user is. */
export const grantSessionPermissions = (webSession: Pick<WebSession, 'setPermissions'>): Promise<void> =>
  webSession.setPermissions({ everyPage: ['microphone', 'clipboardWrite'], uiOnly: ['geolocation'] })
