import { event, plainOperation, readyValue } from './table.ts'

export const appTable = {
  getVersion: plainOperation<[], string>(),
  /** What a frame loads to show the backend's page of the agent. Empty while nobody is signed in. */
  getStrovaneUrl: plainOperation<[], string>(),
  /** Where the local backend serves uploaded files. Empty in a run with the hosted one. */
  getLocalFileOrigins: readyValue<readonly string[]>(),
  /** Where files lie that are read by a signed address, as `isStorageUrl` takes them. */
  getStorageHosts: readyValue<readonly string[]>(),
  /** Over whatever the main window shows. */
  onOpenEmailModal: event<Readonly<{ accountId: string; emailId: string }>>(),
} as const
