/** Unread mail of one folder as the cache holds it, without the changes that still wait in the queue. */
export type RawUnreadRow = Readonly<{ accountId: string; folderId: string; unread: number }>

export type AccountFolder = Pick<RawUnreadRow, 'accountId' | 'folderId'>

export const toLedgerKey = ({ accountId, folderId }: AccountFolder): string => `${accountId}\0${folderId}`

/** What a write changed, for each folder in which it changed something. */
export const diffRawUnread = (
  before: readonly RawUnreadRow[],
  after: readonly RawUnreadRow[],
): readonly RawUnreadRow[] => {
  const changes = sumByKey([...before.map(row => ({ ...row, unread: -row.unread })), ...after])
  return [...changes.values()]
}

/** Adds up the rows of each folder, in the order of its first row. Folders that add up to 0 are left out. */
export const sumByKey = (rows: readonly RawUnreadRow[]): ReadonlyMap<string, RawUnreadRow> => {
  const sums = new Map<string, RawUnreadRow>()
  for (const { accountId, folderId, unread } of rows) {
    const key = toLedgerKey({ accountId, folderId })
    sums.set(key, { accountId, folderId, unread: (sums.get(key)?.unread ?? 0) + unread })
  }
  return new Map([...sums].filter(([, { unread }]) => unread !== 0))
}
