import type { Account, Folder } from '#shared/types/account.ts'

/** Creates a folder of the user, whose name is its id. */
export const exampleFolder = (id: string, fields: Partial<Folder> = {}): Folder => ({
  id,
  name: id,
  wellKnownName: null,
  unreadCount: 0,
  totalCount: 0,
  parentId: null,
  type: 'user',
  ...fields,
})

/** Creates an account whose address is the provider's name at mail.test. */
export const exampleAccount = (
  platform: 'gmail' | 'outlook' | 'imap',
  primary: readonly Folder[],
  more: readonly Folder[] = [],
): Account => ({
  id: `${platform}-${platform}@mail.test`,
  email: `${platform}@mail.test`,
  displayEmail: null,
  name: 'Ada',
  platform,
  avatar: null,
  type: 'mail',
  connectedAt: null,
  needsReauth: false,
  reauthReason: null,
  reauthDetectedAt: null,
  failureCount: 0,
  suspended: false,
  hasCalendarScope: true,
  hasContactsScope: true,
  folders: { primary, more },
  lastSyncTime: null,
  syncToken: null,
  isDefault: false,
  isConnected: true,
  unreadCount: 0,
  totalCount: 0,
})
