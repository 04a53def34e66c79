/*
 * Runs the snooze gate against an in-memory storage and an eligibility check that each test
 * supplies. The gate keeps its state in the module, so each test configures it before asking
 * anything. Healing then reads that answer and either leaves the storage alone or empties it
 * conversation by conversation.
 */
import { beforeEach, expect, test } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import type { Log, LogWriter } from '#shared/types/log.ts'
import {
  configureSnoozeGate,
  healIfDisabled,
  isSnoozeEnabled,
  isSnoozeEnabledSync,
  warmSnoozeGate,
} from './snooze.ts'

const lines: string[] = []
const write: LogWriter = (...words) => void lines.push(toLogLine(...words))
/**
 * All levels write to one list, so a test sees the lines in the order in which they were logged.
 */
const log: Log = { debug: write, info: write, warn: write, error: write }

beforeEach(() => {
  lines.length = 0
})

/** Two accounts with snoozed conversations; the one called "stuck" cannot be put back. */
const storageWithSnoozes = () => {
  // Keys join account and thread with a blank, which the listing below splits again; neither part
  // may contain one.
  const snoozed = new Map([
    ['a1 one', 'snoozed'],
    ['a1 stuck', 'snoozed'],
    ['a1 two', 'resurfaced'],
    ['a2 three', 'snoozed'],
    ['a3 four', 'snoozed'],
  ])
  const restored: string[] = []
  return {
    snoozed,
    restored,
    listThreadSnoozeIds: async (accountId: string, state: string) =>
      [...snoozed].flatMap(([key, its]) => {
        const [owner, threadId = ''] = key.split(' ')
        return owner === accountId && its === state ? [threadId] : []
      }),
    restoreThreadToFolder: async (threadId: string, accountId: string, folderId: string) => {
      // Throws before anything is recorded, so a failed conversation appears in neither the
      // restored list nor the removals.
      if (threadId === 'stuck') throw new Error('database is locked')
      restored.push(`${accountId} ${threadId} ${folderId}`)
    },
    clearThreadSnooze: async (accountId: string, threadId: string) =>
      snoozed.delete(`${accountId} ${threadId}`),
  }
}

const accounts = [
  { accountId: 'a1', inboxFolderId: 'INBOX' },
  { accountId: 'a2', inboxFolderId: 'in' },
  { accountId: 'a3', inboxFolderId: null },
]

test('until the server has answered, nothing new is snoozed and nothing snoozed is touched', async () => {
  let isOnline = false
  configureSnoozeGate(async () => {
    if (!isOnline) throw new Error('offline')
    return true
  }, log)
  const storage = storageWithSnoozes()

  expect(await healIfDisabled(storage, accounts)).toBe(0)
  expect(storage.snoozed.size).toBe(5)
  expect(await isSnoozeEnabled()).toBe(false)
  // With no answer yet the two readings differ: the awaited one says off, the synchronous one on.
  expect(isSnoozeEnabledSync()).toBe(true)
  expect(lines.slice(0, 2)).toEqual([
    expect.stringContaining('eligibility check failed — treating snooze as off for now Error: offline'),
    '[SnoozeGate] snooze heal skipped reason:gate_unresolved',
  ])

  isOnline = true
  expect(await isSnoozeEnabled()).toBe(true)
  // Once the server has answered, going offline again no longer changes the result.
  isOnline = false
  expect(await isSnoozeEnabled()).toBe(true)
})

test('with snooze off every conversation returns to its inbox, even if one fails', async () => {
  configureSnoozeGate(async () => false, log)
  const storage = storageWithSnoozes()

  // Counts only what was put back: 'one' and 'two' of a1, and 'three' of a2.
  expect(await healIfDisabled(storage, accounts)).toBe(3)
  expect(storage.restored).toEqual(['a1 one INBOX', 'a1 two INBOX', 'a2 three in'])
  // These two remain: the one that failed, and the one without an inbox.
  expect([...storage.snoozed.keys()]).toEqual(['a1 stuck', 'a3 four'])
  expect(isSnoozeEnabledSync()).toBe(false)
})

test('asks again for the next user, and ignores a late answer for the former one', async () => {
  // Holds the resolver of each request, so the test decides when each user's answer arrives.
  const answers: ((isEnabled: boolean) => void)[] = []
  const eligibility = () => new Promise<boolean>(resolve => answers.push(resolve))
  configureSnoozeGate(eligibility, log)
  const storage = storageWithSnoozes()
  const healOfFormerUser = healIfDisabled(storage, accounts)

  // Configuring again while the first request is still open makes its answer a late one.
  configureSnoozeGate(eligibility, log)
  answers[0]?.(false)
  expect(await healOfFormerUser).toBe(0)
  expect(storage.snoozed.size).toBe(5)
  expect(isSnoozeEnabledSync()).toBe(true)

  const warmed = warmSnoozeGate()
  answers[1]?.(true)
  await warmed
  expect(await isSnoozeEnabled()).toBe(true)
  // One request for each configuration: the last reading used the warmed answer.
  expect(answers).toHaveLength(2)
})
