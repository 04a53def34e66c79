import { event, plainOperation, readyValue } from './table.ts'

export const appTable = {
  getVersion: plainOperation<[], string>(),
  /** Address of the backend's agent page, for a frame. Empty while nobody is signed in. */
  getStrovaneUrl: plainOperation<[], string>(),
  /** Origins at which the local backend serves uploaded files. Empty when the hosted one is used. */
  getLocalFileOrigins: readyValue<readonly string[]>(),
  /** Hosts of files that are read by a signed address, as `isStorageUrl` takes them. */
  getStorageHosts: readyValue<readonly string[]>(),
  /** Opens an e-mail over whatever the main window shows. */
  onOpenEmailModal: event<Readonly<{ accountId: string; emailId: string }>>(),
} as const
