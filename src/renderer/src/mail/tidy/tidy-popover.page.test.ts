/*
 * Drives the tidy popover in a browser page against a faked mail bridge, from the suggested
 * folders to the move and its undo. Requests to plan, apply, undo and cancel are recorded before
 * they are answered, so a test can compare what was asked with what the dialog then shows. A test
 * overrides single answers, or holds one back with a promise to act while a request is running.
 * Results are read from the dialog, the toasts and the recap store, which outlives the popover.
 */
import { getActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type {
  TidyApplyRequest,
  TidyApplyResult,
  TidyPlan,
  TidyPlanRequest,
  TidyScope,
  TidyUndoResult,
} from '#shared/mail/tidy.ts'
import type { Account } from '#shared/types/account.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import TidyPopover from './tidy-popover.vue'
import { useTidyRecap } from './tidy-recap.ts'
import { undoTidyRecap } from './tidy-undo.ts'

const { toasts } = useAppToast()
const dialog = page.getByRole('dialog', { name: 'Tidy the inbox' })
const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * `as const` keeps `success` a literal `false`, which lets the object pass as the failure branch
 * of any `IpcResult`.
 */
const FAILED = { success: false, error: { message: 'down' } } as const
const ok = <Data>(data: Data) => ({ success: true, data }) as const

/**
 * The subject doubles as the id, so a selection such as `['Practice', 'Hello']` can be read
 * against the rows on the page. Subjects must therefore differ within a plan.
 */
const emailsOf = (...subjects: string[]) =>
  subjects.map(subject => ({
    emailId: subject,
    subject,
    from: 'Ada <ada@mail.test>',
    probability: null,
  }))

/**
 * Three messages have a folder and one is unsure, so an uncorrected plan offers "Move 3 messages".
 * Folder and email ids repeat between accounts; only `planId` tells the plans apart. `given`
 * replaces whole fields and does not merge into `groups`.
 */
const planFor = (accountId: string, given: Partial<TidyPlan> = {}): TidyPlan => ({
  planId: `plan of ${accountId}`,
  accountId,
  sourceFolderId: 'INBOX',
  scope: 'month',
  groups: [
    { folderId: 'bills', folderName: 'Bills', emails: emailsOf('Gas', 'Water') },
    { folderId: 'new:0', folderName: 'Club', isNew: true, emails: emailsOf('Practice') },
  ],
  unsure: emailsOf('Hello'),
  classified: 4,
  hasMore: false,
  destinationFolders: [
    { id: 'new:0', name: 'Club', isNew: true },
    { id: 'bills', name: 'Bills' },
    { id: 'trips', name: 'Trips' },
  ],
  ...given,
})

/**
 * Answers as if every selected message had moved: Bills with 2 and Club with 1 give `moved: 3` and
 * two destinations. The folder id also serves as its name, as a request carries no names.
 */
const resultOf = ({ planId, selections }: TidyApplyRequest): TidyApplyResult => ({
  planId,
  moved: selections.flatMap(({ emailIds }) => emailIds).length,
  pending: 0,
  failed: [],
  createdFolders: 0,
  destinations: selections.map(({ folderId, emailIds }) => ({
    folderName: folderId,
    folderId,
    count: emailIds.length,
  })),
})

/**
 * Null from `counts` stands for a failed request. `plan` and `apply` may return a promise, which
 * lets a test keep the request running while it acts.
 */
type Answers = {
  counts: (accountId: string) => Partial<Record<TidyScope, number>> | null
  plan: (request: TidyPlanRequest) => IpcResult<TidyPlan> | Promise<IpcResult<TidyPlan>>
  apply: (request: TidyApplyRequest) => IpcResult<TidyApplyResult> | Promise<IpcResult<TidyApplyResult>>
  undo: (planId: string) => IpcResult<TidyUndoResult>
}

const openPopover = async (given: Partial<Answers> = {}, accountIds: readonly string[] = ['imap-ada']) => {
  const answers: Answers = {
    counts: () => ({ month: 4, year: 4 }),
    plan: ({ accountId }) => ok(planFor(accountId)),
    apply: request => ok(resultOf(request)),
    undo: planId => ok({ planId, restored: 1, failed: 0, pending: 0 }),
    ...given,
  }
  const calls = {
    plan: [] as TidyPlanRequest[],
    apply: [] as TidyApplyRequest[],
    undo: [] as string[],
    cancel: [] as string[],
  }
  // The bridge is in place before the component is mounted, so that no request of the popover can
  // come before its handler.
  const { push } = openPageBridge({
    mail: {
      tidyCounts: ({ accountId }) => {
        const counts = answers.counts(accountId)
        // A scope that the answer leaves out counts as 0. Only a count of exactly 1000 is marked
        // as capped.
        const rows = (['today', 'week', 'month', 'year'] as const).map(scope => ({
          scope,
          count: counts?.[scope] ?? 0,
          capped: counts?.[scope] === 1000,
        }))
        return counts ? ok({ counts: rows, candidateFolderCount: 3 }) : FAILED
      },
      tidyPlan: request => {
        calls.plan.push(request)
        return answers.plan(request)
      },
      tidyApply: request => {
        calls.apply.push(request)
        return answers.apply(request)
      },
      tidyUndo: planId => {
        calls.undo.push(planId)
        return answers.undo(planId)
      },
      tidyCancel: requestId => {
        calls.cancel.push(requestId)
        return ok(true)
      },
    },
  })
  // Setting this to false unmounts the popover but leaves the stores alive, as when the user goes
  // to another view.
  const isShown = shallowRef(true)
  const targets = accountIds.map(accountId => ({ accountId, folderId: 'INBOX' }))
  showComponent({
    setup() {
      const store = useEmailStore()
      // The accounts are set in the parent's setup, which runs before the popover is created. The
      // cast allows for the fields left out here.
      store.accounts = accountIds.map(id => ({ id, email: `${id}@mail.test`, platform: 'imap' }) as Account)
      return () => isShown.value && h(TidyPopover, { targets })
    },
  })
  await button('Tidy the inbox').click()
  // Outside a component, the store has to be taken from the active pinia, and only after mounting,
  // to be the one that the popover uses.
  return { calls, push, isShown, tidy: useTidyRecap(getActivePinia()) }
}

/**
 * Waits for the month to be selected before it asks for the plan, so the request carries a known
 * scope.
 */
const planNow = async (): Promise<void> => {
  await expect.element(page.getByRole('radio', { name: /month/ })).toBeChecked()
  await button('Suggest folders').click()
}
const chooseFolder = async (subject: string, folder: string): Promise<void> => {
  await page
    .getByRole('listitem')
    .filter({ hasText: subject })
    .getByRole('button', { name: 'Folder for this message' })
    .click()
  await page.getByRole('option', { name: folder }).click()
}

test('the user corrects the plan, moves the mail, and undoes it', async () => {
  const { calls, tidy } = await openPopover({
    // `calls` is read only when an undo arrives, long after the destructuring has finished. The
    // handler records the call first, so the length is 1 in the first undo (2 restored, 1 failed)
    // and 2 in the second (1 restored, 0 failed).
    undo: planId =>
      ok({ planId, restored: calls.undo.length === 1 ? 2 : 1, failed: 2 - calls.undo.length, pending: 0 }),
  })
  await page.getByRole('textbox').fill('Club')
  // Both Enter and a comma complete a name. The second "club" differs only in case and is dropped,
  // while "Choir" is never completed and must still be part of the request.
  await userEvent.keyboard('{Enter}club,')
  await userEvent.type(page.getByRole('textbox'), 'Choir')
  await planNow()
  expect(calls.plan).toMatchObject([{ scope: 'month', newFolderNames: ['Club', 'Choir'] }])

  await button(/^2 messages Bills/).click()
  await button(/without a fitting folder/).click()
  // Gas is now unticked and Water still ticked, so one of two makes the group partial.
  await page.getByRole('checkbox', { name: 'Gas' }).click()
  await expect.element(page.getByRole('checkbox', { name: 'Bills' })).toBePartiallyChecked()
  await chooseFolder('Water', 'Trips')
  await chooseFolder('Hello', 'Club · new')
  await button('Move 3 messages').click()
  // Bills keeps only the unticked Gas and is left out. Practice comes before Hello because planned
  // mail is listed before mail that was unsure, and Trips comes last as a group that only the
  // correction added.
  expect(calls.apply).toMatchObject([
    {
      planId: 'plan of imap-ada',
      selections: [
        { folderId: 'new:0', emailIds: ['Practice', 'Hello'] },
        { folderId: 'trips', emailIds: ['Water'] },
      ],
    },
  ])
  await expect.element(dialog.getByText('3 messages moved to 2 folders')).toBeVisible()
  expect(tidy.recap).toMatchObject({ count: 3, accountId: 'imap-ada' })

  await button('Undo').click()
  await expect.element(dialog.getByText('Only 2 messages were moved back')).toBeVisible()
  // Of 3 moved messages 2 came back, so 1 remains to be undone. The destinations are emptied, as
  // the counts per folder no longer hold.
  expect(tidy.recap).toMatchObject({ count: 1, destinations: [] })
  await button('Try again').click()
  await expect.element(dialog.getByText('1 message moved back')).toBeVisible()
  expect(tidy.recap).toBeNull()
  // The open dialog has shown each result itself, so no toast may repeat it.
  expect(toasts.value).toEqual([])
})

test('counts of several accounts add up, and say when there is more or one is missing', async () => {
  const month = { ada: 12, bob: 30, eve: null as number | null }
  const counts = (accountId: keyof typeof month) => {
    const count = month[accountId]
    return count === null ? null : { month: count, year: accountId === 'bob' ? 1000 : 12 }
  }
  await openPopover({ counts: id => counts(id as 'ada') }, ['ada', 'bob'])
  // 12 and 30 make 42. For the year, 12 and 1000 make 1,012, and the plus sign appears because one
  // of the two counts is capped.
  await expect.element(page.getByRole('radio', { name: 'This month 42 messages' })).toBeChecked()
  await expect.element(page.getByRole('radio', { name: 'This year 1,012+ messages' })).toBeVisible()
  await expect.element(page.getByRole('radio', { name: /Today/ })).toBeDisabled()
})

test('closing the popover cancels its request, and a late answer changes nothing', async () => {
  const answer = Promise.withResolvers<IpcResult<TidyPlan>>()
  const { calls, push } = await openPopover({ plan: () => answer.promise })
  await planNow()
  await expect.element(page.getByRole('progressbar')).toBeVisible()
  const [{ requestId = '' } = {}] = calls.plan
  // Progress of a foreign request must be ignored, otherwise the dialog would show numbers out of
  // 900.
  push('mail', 'onTidyProgress', { requestId: 'another', phase: 'classifying', done: 900, total: 900 })
  push('mail', 'onTidyProgress', { requestId, phase: 'classifying', done: 40, total: 200 })
  // The number catches up to 40 and then creeps on between reports, so a fixed "40 of 200" could
  // be missed.
  await expect.element(dialog.getByText(/^4\d of 200$/)).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => calls.cancel).toEqual([requestId])
  await button('Tidy the inbox').click()
  // The answer belongs to the cancelled request. Awaiting it and one tick gives the popover the
  // chance to react before the check that it still offers the first step.
  answer.resolve(ok(planFor('imap-ada')))
  await answer.promise
  await nextTick()
  await expect.element(button('Suggest folders')).toBeVisible()
})

test('a plan that comes while the user writes elsewhere leaves the focus there', async () => {
  const answer = Promise.withResolvers<IpcResult<TidyPlan>>()
  await openPopover({ plan: () => answer.promise })
  await planNow()
  await expect.element(page.getByRole('progressbar')).toBeVisible()
  // A field as in a dialog that has opened above.
  const field = document.body.appendChild(document.createElement('textarea'))
  // Lies above the popover at the top left corner of the window.
  field.style = 'position: fixed; inset: 0 auto auto 0; z-index: 9999'
  field.focus()
  answer.resolve(ok(planFor('imap-ada')))
  await expect.element(button('Move 3 messages')).toBeVisible()
  expect(document.activeElement).toBe(field)
  field.remove()
})

test('moving mail continues while the popover is closed, and a toast offers to take it back', async () => {
  const answer = Promise.withResolvers<void>()
  const { calls, isShown, tidy, push } = await openPopover({
    apply: async request => {
      await answer.promise
      return ok(resultOf(request))
    },
  })
  await planNow()
  await button('Move 3 messages').click()
  const statuses = dialog.getByRole('status')
  // Each group starts as moving and has a status of its own, hence `first()`.
  await expect.element(statuses.filter({ hasText: 'Moving' }).first()).toBeVisible()
  const [{ requestId = '', planId = '' } = {}] = calls.apply
  // One message moved and one failed: a failure outweighs the moved mail, so the group reads "1
  // not moved".
  const numbers = { moved: 1, failed: 1, pending: 0, done: 1, total: 2 }
  push('mail', 'onTidyProgress', {
    ...{ requestId, planId, phase: 'moving', folderId: 'bills', folderName: 'Bills' },
    ...numbers,
  })
  await expect.element(statuses.filter({ hasText: '1 not moved' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Closing and then unmounting leaves only the stores to receive the result, which is why it must
  // appear as a toast.
  isShown.value = false
  answer.resolve()
  await expect.poll(() => toasts.value.map(({ text }) => text)).toEqual(['3 messages moved to 2 folders'])
  toasts.value[0]?.action?.onClick()
  await expect.poll(() => toasts.value[0]?.text).toBe('1 message moved back')
  // The default undo restores 1 and reports no failure, and the recap goes although 3 messages had
  // been moved.
  expect(tidy.recap).toBeNull()
})

test('accounts that fail or cannot be sorted do not affect the others', async () => {
  let isDown = true
  const { calls } = await openPopover(
    {
      // While `isDown` is set every account fails. Afterwards `ada` gets a full plan, `bob` a
      // blocked one without mail, and `eve` still fails.
      plan: ({ accountId }) => {
        if (isDown || accountId === 'eve') return FAILED
        const blocked = { blocked: 'access', groups: [], unsure: [] } as const
        return ok(planFor(accountId, accountId === 'bob' ? blocked : {}))
      },
      apply: request => (isDown ? FAILED : ok(resultOf(request))),
    },
    ['ada', 'bob', 'eve'],
  )
  await planNow()
  await expect.element(dialog.getByText(/could not be sorted/)).toBeVisible()
  isDown = false
  await planNow()
  await expect.element(dialog.getByText(/may not sort mail/)).toBeVisible()
  isDown = true
  await button('Move 3 messages').click()
  // A failed move keeps the plan on the page, so the same button can be pressed again.
  await expect.poll(() => toasts.value.map(({ text }) => text)).toEqual(['The mail could not be moved.'])
  isDown = false
  await button('Move 3 messages').click()
  await expect.element(dialog.getByText('3 messages moved to 2 folders')).toBeVisible()
  // Both attempts went to `ada` alone, as a blocked plan has nothing to select.
  expect(calls.apply.map(({ planId }) => planId)).toEqual(['plan of ada', 'plan of ada'])
})

test('an undo from the banner reports what was not moved back, and does not change a newer banner', async () => {
  const { tidy, calls } = await openPopover({
    undo: planId => (planId === 'b' ? FAILED : ok({ planId, restored: 10, failed: 2, pending: 0 })),
  })
  const recap = { destinations: [], planIds: ['a', 'b'], count: 15, accountId: null }
  tidy.setTidyRecap(recap)
  // True although plan `b` failed as a whole, because `a` brought mail back. The 10 restored
  // messages leave 5 of 15, and both plans stay in the recap.
  expect(await undoTidyRecap()).toBe(true)
  expect(tidy.recap).toEqual({ ...recap, count: 5 })
  expect(toasts.value[0]).toMatchObject({ tone: 'warn', text: 'Only 10 messages were moved back' })

  // Not awaited, so that the newer recap arrives while the undo is still running.
  const running = undoTidyRecap(['b'])
  tidy.setTidyRecap({ ...recap, count: 99 })
  expect(await running).toBe(false)
  expect(toasts.value[0]).toMatchObject({ tone: 'error', duration: 12_000 })
  await toasts.value[0]?.action?.onClick()
  // The first undo asks for `a` and `b`, the second for `b`, and the action of the toast for `b`
  // once more. None of the later ones may touch the count of 99.
  expect(calls.undo).toEqual(['a', 'b', 'b', 'b'])
  expect(tidy.recap?.count).toBe(99)
  tidy.clearTidyRecap()
  expect(await undoTidyRecap()).toBe(false)
})

test('all steps work by keyboard, and the focus moves to the next message when one has left its group', async () => {
  const { calls } = await openPopover()
  await expect.element(page.getByRole('radio', { name: /month/ })).toBeChecked()
  page.getByRole('textbox').element().focus()
  await userEvent.keyboard('Club{Enter}{Shift>}{Tab}{/Shift}{Enter}')
  await expect.element(button('Remove Club')).not.toBeInTheDocument()
  // The focused button has just been removed. Without a new target the focus would fall out of the
  // dialog, and the next key would be lost.
  await expect.poll(() => dialog.element().contains(document.activeElement)).toBe(true)
  page.getByRole('textbox').element().focus()
  await userEvent.keyboard('{Tab}{Enter}')
  const bills = button(/^2 messages Bills/)
  await expect.element(bills).toBeVisible()
  // Tab passes the button of the title, the checkbox of the group and its heading, and then the checkbox and the
  // folder of the first message.
  await userEvent.keyboard('{Tab}{Tab}{Tab}{Enter}{Tab}{Tab}{Enter}')
  await expect.element(page.getByRole('listbox')).toHaveFocus()
  await userEvent.keyboard('Trips{Enter}')
  const water = page.getByRole('listitem').filter({ hasText: 'Water' })
  // Gas has left for Trips, so the focus lands on the folder button of Water, the next row in
  // Bills.
  await expect.element(water.getByRole('button')).toHaveFocus()
  await userEvent.keyboard('{Shift>}{Tab}{/Shift} ')
  await expect.element(page.getByRole('checkbox', { name: 'Water' })).not.toBeChecked()
  // Gas and Practice are left to move, as Water was unticked. Bills then has no ticked mail and is
  // missing from the selections.
  button('Move 2 messages').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog.getByText('2 messages moved to 2 folders')).toBeVisible()
  expect(calls.apply[0]?.selections.map(({ folderId }) => folderId)).toEqual(['new:0', 'trips'])
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Tidy the inbox')).toHaveFocus()
})
