// The folders that a scenario compares, with the requests of a window and the changes of other mail programs.

import type { AccountFolder } from '#shared/types/mail-lists.ts'
import { actAtRandom, type SecondClient } from '#tests/support/mail-servers/second-client.ts'
import type { World } from './world.ts'

export type WatchedFolder = Readonly<{ name: string; client: SecondClient; key: AccountFolder }>

type FolderCursor = Readonly<{ floorMs: number | null; hasMore: number }>

export const listWatchedFolders = ({ clients }: World): readonly WatchedFolder[] =>
  Object.entries(clients).flatMap(([provider, client]) =>
    client.folderIds.map(folderId => ({
      name: `${provider} ${folderId.slice(-12)}`,
      client,
      key: { accountId: client.accountId, folderId },
    })),
  )

/** Reads how far a folder was loaded. Undefined before its first sync has ended. */
export const readCursor = ({ query }: World, { key }: WatchedFolder): FolderCursor | undefined =>
  query<FolderCursor>(
    `SELECT synced_oldest_date_ts AS floorMs, has_more AS hasMore FROM folder_cursors
     WHERE account_id = ? AND folder_id = ? AND initial_sync_done`,
    key.accountId,
    key.folderId,
  )[0]

export const updateFolders = (world: World) =>
  Promise.all(listWatchedFolders(world).map(({ key }) => world.callMail('updateFolder', key)))

/** Reads the top of each list as the window does. */
export const readLists = (world: World, folders = listWatchedFolders(world)) =>
  Promise.all(
    folders.map(async ({ name, key }) => {
      const list = await world.callMail('listWindowRead', { ...key, op: 'reload', limit: 1000 })
      if (!list.success) throw new Error(`${name} cannot be read: ${list.error.message}`)
      const rows = list.data.emails.map(({ id, unread, isStarred, subject }) => ({
        id,
        unread,
        isStarred,
        subject,
      }))
      return { name, rows, total: list.data.geometry.total }
    }),
  )

/** Loads the next older page, as the list does when it is scrolled to its end. */
export const loadOlderPage = async (world: World, folder: WatchedFolder): Promise<void> => {
  const { floorMs, hasMore } = readCursor(world, folder) ?? {}
  if (!floorMs || !hasMore) return
  await world.callMail('listFromNetwork', {
    ...folder.key,
    limit: 50,
    beforeDate: new Date(floorMs + 1).toISOString(),
  })
}

/** Makes random changes with the other mail programs: new mail, flags, moves and deletions. */
export const changeMail = async ({ clients, random }: World, times: number): Promise<void> => {
  for (let done = 0; done < times; done++) {
    const client = random.pick(Object.values(clients))
    const toStar = random.chance(0.15) && random.pick(await client.list(random.pick(client.folderIds)))
    await (toStar ? client.toggleStar(toStar) : actAtRandom(client, random))
  }
}
