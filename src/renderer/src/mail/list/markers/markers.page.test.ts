/*
 * Shows the list and the banner in a real browser and reads the marks from the page, as a user
 * would meet them. Most tests change the example store, wait for the page to follow, and compare
 * the marks of a line in page order. Usage events and emitted events are collected along the way,
 * so a test can also tell what was counted and what a click led to.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { nextTick } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import type { ThreadMetadata } from '#shared/types/email.ts'
import type { ResurfacedThread } from '#shared/types/snooze.ts'
import { EXAMPLE_ACCOUNT_ID, exampleEmail, exampleThread } from '#tests/support/page/example-emails.ts'
import { exampleFolder } from '#tests/support/page/example-folders.ts'
import { frames, showExampleList } from '#tests/support/page/example-list.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import RecapBanner from './recap-banner.vue'

/**
 * Two names differ only in case. The row of a conversation that lies in both is expected to name
 * just one of them, while each opened message names its own.
 */
const FOLDERS = [
  exampleFolder('INBOX'),
  exampleFolder('DRAFT', { wellKnownName: 'drafts' }),
  exampleFolder('Harbour'),
  exampleFolder('harbour'),
  exampleFolder('Museum'),
  exampleFolder('Tender'),
]

/**
 * Each argument is the list of arguments for one example message. The accounts get the folders
 * afterwards, since a chip needs a folder of the account to take its name from.
 */
const showList = async (...emails: Parameters<typeof exampleEmail>[]) => {
  const list = await showExampleList(emails.map(args => exampleEmail(...args)))
  const { store, line } = list
  store.accounts = store.accounts.map(account => ({ ...account, folders: { primary: FOLDERS, more: [] } }))
  return {
    ...list,
    // Starts from a fresh example each time, so a second call for the same thread drops the fields
    // set by the first. The map is replaced, not changed in place, so that the list sees a new
    // value.
    describeThread: (threadId: string, fields: Partial<ThreadMetadata>) => {
      const thread = { ...exampleThread(threadId, 1), ...fields }
      store.threadsMetadata = new Map(store.threadsMetadata).set(threadId, thread)
    },
    /** The marks of a line. */
    marksOf: (key: string) =>
      [...line(key).querySelectorAll('[role="img"], .mail-draft, .chip:not([role="img"])')].map(
        mark => mark.ariaLabel ?? mark.textContent?.trim(),
      ),
  }
}

test('a conversation shows what its messages carry, and each message its own', async () => {
  const folders = ['INBOX']
  const { api, store, describeThread, marksOf } = await showList(
    ['c2', 9, { threadId: 'c', folders: ['INBOX', 'Harbour', 'gone'] }],
    ['c1', 8, { threadId: 'c', folders: ['harbour', 'Museum', 'Tender'], hasAttachments: true }],
    ['draft', 7, { isDraft: true, folders: ['DRAFT', 'INBOX', 'Museum'] }],
    ['answered', 6, { folders }],
    ['plain', 5, { folders }],
  )
  // The first two messages, c2 and c1, are the whole conversation c.
  store.threadMessagesCache = new Map([['c', store.emails.slice(0, 2)]])
  describeThread('c', { messageCount: 2, hasDraft: true })
  describeThread('thread-draft', { hasDraft: true })
  describeThread('thread-answered', { hasReplied: true })
  // c1 is not the message that stands for its conversation, so the mark on row:c shows that the
  // row looks through its members.
  store.failedDraftIds = new Set(['draft', 'c1'])
  await frames()
  // The folder called gone is not among the account's folders and gives no chip. Neither do the
  // inbox and, for the draft, the drafts folder.
  expect(['row:c', 'row:thread-draft', 'row:thread-answered', 'row:thread-plain'].map(marksOf)).toEqual([
    ['Draft', 'Draft not saved', 'Has attachments', 'Harbour', 'Museum, Tender'],
    ['Draft', 'Draft not saved', 'Museum'],
    ['Replied'],
    [],
  ])

  // Once open, c2 loses the draft and file marks: they came from the conversation's metadata and
  // from c1.
  api.openThread('c')
  await frames()
  expect(['member:c2', 'member:c1'].map(marksOf)).toEqual([
    ['Harbour'],
    ['Draft not saved', 'Has attachments', 'harbour', 'Museum, Tender'],
  ])
})

test('a folder chip leads to its folder without opening the message, and the setting hides it', async () => {
  const { events, marksOf, line } = await showList(['a', 1, { folders: ['INBOX', 'Museum'] }])
  await userEvent.click(line('row:thread-a').querySelector('.chip') as HTMLElement)
  // The list of events holds this one entry and no more, so the click did not open the message as
  // well.
  expect(events).toEqual([`open-folder ${EXAMPLE_ACCOUNT_ID} Museum`])
  Object.assign(appPreferences, { showFolderChips: false })
  // The preferences are shared by the tests, so the setting is put back even when this test fails.
  onTestFinished(() => void Object.assign(appPreferences, { showFolderChips: true }))
  await expect.poll(() => marksOf('row:thread-a')).toEqual([])
})

test('a line is highlighted when its message is starred', async () => {
  const { store, line } = await showList(['a', 2], ['b', 1])
  store.emails = store.emails.map(email => ({ ...email, isStarred: email.id === 'a' }))
  // Before any timer can end it.
  await nextTick()
  await nextTick()
  const lights = ['a', 'b'].map(id => line(`row:thread-${id}`).querySelector<HTMLElement>('.flag-pulse'))
  // A height proves that the highlight takes up space on the page. The line of b has no such
  // element, hence undefined.
  expect(lights.map(light => light?.offsetHeight)).toEqual([48, undefined])
})

test('mail that is back from its snooze has a chip until it is opened, and then a hint', async () => {
  const { store, usage, marksOf, line } = await showList(['a', 3], ['b', 2], ['early', 1])
  const until = '2020-03-01T08:00:00.000Z'
  const comeBack = async (...records: [id: string, fields: Partial<ResurfacedThread>][]) => {
    const entries = records.map(([id, fields]) => {
      const entry = {
        snoozedUntil: until,
        resurfacedAt: '2020-03-01T08:00:01Z',
        acknowledged: false,
        ...fields,
      }
      return [`thread-${id}`, entry] as const
    })
    // Replaces all records, so each step has to name every conversation that should still be
    // there.
    store.resurfacedByAccount = new Map([[EXAMPLE_ACCOUNT_ID, new Map(entries)]])
    await frames()
  }
  // 09:00 at +01:00 is 08:00 UTC, the same instant as until, though as plain text it would sort
  // after it. Such a return is expected to get neither chip nor hint.
  const early = ['early', { resurfacedAt: '2020-03-01T09:00:00+01:00' }] as const
  const hintOf = (id: string) => line(`row:thread-${id}`).querySelector('[title^="Was snoozed"]')
  const pulsing = () => document.querySelectorAll('.is-pulsing').length

  // Nothing pulses yet, because there was no chip before these. In the next step b joins a, and
  // only b pulses.
  await comeBack(['a', {}], [...early])
  expect([marksOf('row:thread-a'), marksOf('row:thread-early'), pulsing()]).toEqual([['Reminder'], [], 0])
  await comeBack(['a', {}], ['b', {}], [...early])
  expect([marksOf('row:thread-b'), pulsing()]).toEqual([['Reminder'], 1])

  await comeBack(['a', { acknowledged: true }], ['b', {}], ['early', { ...early[1], acknowledged: true }])
  expect([marksOf('row:thread-a'), hintOf('b'), hintOf('early')]).toEqual([[], null, null])
  // Passing over a twice must count its hint once, and b has no hint to count while it still shows
  // its chip.
  for (const id of ['a', 'b', 'a'])
    await userEvent.hover(line(`row:thread-${id}`).querySelector('.mail-who') as HTMLElement)
  expect(hintOf('a')?.getAttribute('title')).toBe('Was snoozed until Mar 1, 2020')
  await expect
    .poll(() => usage.filter(([name]) => name.startsWith('mail_snooze')))
    .toMatchObject([
      ['mail_snooze_chip_shown', { count_bucket: '1' }],
      ['mail_snooze_chip_shown', { count_bucket: '1' }],
      ['mail_snooze_history_tooltip_shown', {}],
    ])
})

test('each view reports once how many of its rows were replied to, also the same folder of another account', async () => {
  const { store, usage, describeThread } = await showList(['a', 2], ['b', 1])
  const reports = () => usage.filter(([name]) => name === 'mail_replied_indicator_rendered')
  await expect.poll(reports).toHaveLength(1)
  describeThread('thread-a', { hasReplied: true })
  await frames()
  // Loading starts before the account changes, so the new view must hold its report back until
  // loading ends.
  store.listLoading = true
  store.activeAccountId = null
  await frames()
  expect(reports()).toHaveLength(1)
  store.listLoading = false
  await expect.poll(() => reports()[1]?.[1]).toEqual({ rows: 2, replied: 1, folder_kind: 'custom' })
  // An outbound view starts afresh like any other but sends no report, so the number stays at two.
  store.activeFolderKey = 'sent'
  await frames()
  expect(reports()).toHaveLength(2)
})

test('the banner of a tidy-up names the largest folders, and leads to one only within one account', async () => {
  const events: string[] = []
  const show = (accountId: string | null) =>
    showComponent(RecapBanner, {
      recap: {
        count: 9,
        accountId,
        planIds: ['p1', 'p2'],
        destinations: [
          { folderName: 'Receipts', count: 5 },
          { folderName: 'Travel', count: 3, folderId: 'travel' },
          { folderName: 'Club', count: 1, folderId: 'club' },
        ],
      },
      onOpenFolder: (folderId: string) => events.push(folderId),
      onUndo: (planIds: readonly string[]) => events.push(`undo ${planIds}`),
    })
  show(null)
  await expect.element(page.getByText('9 messages tidied away')).toBeVisible()
  await expect.element(page.getByText('Into Receipts (5) · Travel (3) · +1')).toBeVisible()
  expect(page.getByRole('button', { name: 'Show folder' }).query()).toBeNull()
  show(EXAMPLE_ACCOUNT_ID)
  await page.getByRole('button', { name: 'Show folder' }).click()
  await page.getByRole('button', { name: 'Undo' }).last().click()
  // Receipts is the largest folder but has no id to open, so the button leads to Travel, the next
  // one that has.
  expect(events).toEqual(['travel', 'undo p1,p2'])
})
