// Tests the engine against a simple model: whatever happens on the way, the synced folders end as their server has
// them.

import { expect, test } from 'vitest'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import {
  actAtRandom,
  createBackendClient,
  createImapClient,
  type SecondClient,
} from '#tests/support/mail-servers/second-client.ts'
import { openImapSync, openSync } from '#tests/support/mailbox/open-sync.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'

/** With this seed, an IMAP message is deleted between a cycle that failed halfway and its repeat. */
const SEED = Number(process.env.SYNC_MODEL_SEED ?? 2)
const ACTIONS = 300
/** Three kills, because the database client gives up at the fourth crash within a minute. */
const KILLS_AFTER_ACTIONS = [70, 170, 270]
/** After this time every folder is due again, and every back-off is over. */
const ROUND_MS = 600_000

const OPTIONS = { messagesPerMailbox: 20, config: { changesPageSize: 4 } }

type World = Readonly<{ opened: Awaited<ReturnType<typeof openSync>>; client: SecondClient }>

const openWorld = async (provider: 'gmail' | 'outlook' | 'imap'): Promise<World> => {
  if (provider === 'imap') {
    const opened = await openImapSync(OPTIONS)
    return { opened, client: createImapClient(opened.accountId, await opened.connectOtherClient()) }
  }
  const opened = await openSync(OPTIONS)
  return { opened, client: createBackendClient(opened.mail.of(provider)) }
}

/** Wraps the real client of the mail API, with trouble around its requests for as long as actions are left. */
const createTrouble = ({ opened: { api, killDatabase }, client }: World) => {
  const random = seededRandom(SEED)
  const counts = { actions: 0, kills: 0, failures: 0 }
  const bodyReads: Promise<unknown>[] = []
  const isOver = () => counts.actions >= ACTIONS

  const act = async (times: number): Promise<void> => {
    for (let done = 0; done < times && !isOver(); done++) {
      counts.actions++
      await actAtRandom(client, random)
    }
  }
  const failAtRandom = (): void => {
    if (isOver() || !random.chance(0.08)) return
    counts.failures++
    throw Object.assign(new Error('The connection was reset'), { code: 'ECONNRESET' })
  }

  const emailApi: EmailApiService = {
    ...api,
    async fetchChanges(request) {
      const page = await api.fetchChanges({ ...request, imapWaitForChanges: false })
      failAtRandom()
      if (random.chance(0.3)) await act(1)
      if (page.added.length > 0 && counts.actions >= (KILLS_AFTER_ACTIONS[counts.kills] ?? Infinity)) {
        counts.kills++
        await killDatabase()
      }
      return page
    },
    async readEmailBatch(...request) {
      failAtRandom()
      const read = api.readEmailBatch(...request)
      bodyReads.push(read)
      return read
    },
  }
  return { emailApi, counts, random, act, isOver, waitForBodies: () => Promise.allSettled(bodyReads) }
}

test.each(['gmail', 'outlook', 'imap'] as const)(
  '%s folders equal the server after random changes, failing requests, crashes and restarts',
  async provider => {
    const world = await openWorld(provider)
    const { storage, clock, query, storedIds, startManager, waitForDatabase } = world.opened
    const { accountId, folderIds, list } = world.client
    const trouble = createTrouble(world)

    const startEngine = async () => {
      const engine = startManager({ emailApi: trouble.emailApi })
      await engine.hydrate()
      // Like the mailbox, this writes what is announced once more.
      engine.on('newEmails', ({ emails }) => engine.context.cache.distributeNewEmails(accountId, emails))
      return engine
    }
    let manager = await startEngine()
    const updateAll = async () => {
      clock.advance(ROUND_MS)
      const results = []
      for (const folderId of folderIds) results.push(await manager.updateFolder(accountId, folderId))
      await waitForDatabase()
      return results
    }

    await updateAll()
    while (!trouble.isOver()) {
      await trouble.act(1 + trouble.random.below(20))
      await updateAll()
      if (trouble.random.chance(0.15)) {
        manager.destroy()
        manager = await startEngine()
      }
    }
    await updateAll()
    expect((await updateAll()).filter(({ ok }) => !ok)).toEqual([])
    await trouble.waitForBodies()
    await updateAll()

    const onServer = []
    for (const folderId of folderIds) {
      const messages = await list(folderId)
      expect(storedIds(accountId, folderId), folderId).toEqual(messages.map(({ id }) => id).sort())
      onServer.push(...messages)
    }
    const stored = await storage.getAllEmails()
    expect(Object.fromEntries(stored.map(({ id, unread }) => [id, unread]))).toEqual(
      Object.fromEntries(onServer.map(({ id, unread }) => [id, unread])),
    )
    expect(query('SELECT id FROM emails WHERE has_full_body').length).toBeGreaterThan(20)
    expect(trouble.counts.kills).toBe(KILLS_AFTER_ACTIONS.length)
    expect(trouble.counts.failures).toBeGreaterThan(0)
  },
)
