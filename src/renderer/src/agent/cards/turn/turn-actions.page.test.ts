/*
 * Drives the rating and copy buttons below an answer in a real page, against a bridge that leaves
 * each rating request open until the test settles it. `showActions` mounts the component and hands
 * back the recorded requests, a function that settles the latest one, and the tracked events of
 * the invitation offer. A test has to act first and call `answer` afterwards, since there must be
 * a request to settle. Toasts and the navigation request are read from shared state outside the
 * component.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick } from 'vue'
import { useWorkspaceNavigation } from '#renderer/core/shell-requests.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { useAugustCampaignStore } from '#renderer/promotions/campaign-store.ts'
import type { AgentRating } from '#shared/types/agent-requests.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { PublicSession } from '#shared/types/session.ts'
import { exampleOverview, exampleStatus } from '#tests/support/example-campaign.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import TurnActions from './turn-actions.vue'

const REASON = 'components_feedback_vedovud_agent_'

/** The server answers ratings when the test calls `answer`. */
const showActions = async ({
  canInvite = false,
  ...inputs
}: {
  canInvite?: boolean
  msgId?: string
} = {}) => {
  const ratings: AgentRating[] = []
  // The last entry belongs to the request that has yet to come. `submitRating` hands out that
  // promise and appends a new one, so the latest request sits at index -2: after two requests
  // there are three entries, and `answer` settles the second. Before the first request there is no
  // such entry, and `answer` does nothing.
  const held = [Promise.withResolvers<IpcResult<true>>()]
  const events = recordCalls<[name: string, properties: Record<string, unknown>]>()
  openPageBridge({
    auth: { getSession: () => ({ dorovId: 'user' }) as PublicSession },
    userCenter: { getInfo: () => null },
    promotion: { getVedovudAugustStatus: () => ({ success: true, data: exampleStatus() }) },
    referral: { getOverview: () => ({ success: true, data: exampleOverview({ canInvite }) }) },
    tracking: { event: events.answer },
    nativeAgent: {
      submitRating(rating) {
        ratings.push(rating)
        const answer = held.at(-1)?.promise
        held.push(Promise.withResolvers())
        return answer ?? { success: true, data: true }
      },
    },
  })
  let refreshed: Promise<void> | undefined
  showComponent({
    setup() {
      refreshed = useAugustCampaignStore().refresh()
      return () => h(TurnActions, { text: '**Hi**', msgId: 'm', projectId: 'p', ...inputs })
    },
  })
  // The refresh starts during setup, so its promise is picked up here, and no test begins to rate
  // while the store is still loading.
  await refreshed
  return {
    ratings,
    /** Answers the latest request. */
    answer: (isTaken: boolean) =>
      held
        .at(-2)
        ?.resolve(isTaken ? { success: true, data: true } : { success: false, error: { message: 'No' } }),
    // The same recorder also receives the events of the ratings themselves, so the prefix picks
    // out those of the offer.
    offerEvents: () =>
      events.calls.map(([name]) => name).filter(name => name.startsWith('agent_rating_referral')),
  }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const toastTexts = () => useAppToast().toasts.value.map(({ text }) => text)

test('after a thumbs-down, the reasons can be entered with the keyboard, and are sent after the rating', async () => {
  const { ratings, answer } = await showActions()
  button('Bad answer').element().focus()
  await userEvent.keyboard('{Enter}')
  const comment = page.getByRole('textbox')
  await expect.element(comment).toHaveFocus()
  // Two spaces count as an empty comment, and no reason is chosen yet, so there is nothing to
  // send.
  await userEvent.keyboard('  ')
  await expect.element(button('Send')).toBeDisabled()
  await button('Did not understand me').click()
  await button('Found the wrong mail').click()
  await button('The draft does not fit').click()
  // The second click on this reason takes it back, so two of the three clicked reasons remain.
  await button('Found the wrong mail').click()
  await button('Send').click()
  await expect.element(button('Bad answer')).toHaveFocus()
  // Feedback waits behind its thumbs-down. Although Send was pressed, the server has so far seen
  // just the rating, with empty feedback.
  expect(ratings).toEqual([{ messageId: 'm', projectId: 'p', rating: -1, comment: '', reason: '' }])

  answer(true)
  await expect.poll(() => ratings).toHaveLength(2)
  // The reasons arrive joined by a comma and a space, in an order that does not follow the clicks.
  expect(ratings[1]).toMatchObject({
    rating: -1,
    comment: '',
    reason: `${REASON}draft_content_off, ${REASON}requirement_misunderstanding`,
  })
  answer(true)
  // This is the whole list of toasts: the accepted thumbs-down adds none, only the feedback does.
  await expect.poll(toastTexts).toEqual(['Thank you. This helps to make the agent better.'])
  await expect.element(button('Bad answer')).toHaveAttribute('aria-pressed', 'true')
})

test('a refused rating is reverted, and its form closes', async () => {
  const { answer } = await showActions()
  await button('Bad answer').click()
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // The refusal arrives while the form is open, so it has to close the form as well as release the
  // button.
  answer(false)
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(button('Bad answer')).toHaveAttribute('aria-pressed', 'false')
  expect(toastTexts()).toEqual(['Your rating could not be sent. Try again.'])
})

test('the entered reasons return to the form until the server has accepted them or the user cancels', async () => {
  const { ratings, answer } = await showActions()
  const comment = page.getByRole('textbox')
  // A press during an open request is ignored, so each next step must wait until the button is
  // enabled again.
  const isSettled = () => expect.element(button('Bad answer')).toHaveAttribute('aria-disabled', 'false')
  await button('Bad answer').click()
  await comment.fill('Wrong Tom')
  await button('Found the wrong mail').click()
  // Refuses the thumbs-down while the form holds a comment and a reason that were never sent. Both
  // must survive the closing of the form.
  answer(false)
  await expect.element(comment).not.toBeInTheDocument()
  await isSettled()

  await button('Bad answer').click()
  await expect.element(comment).toHaveValue('Wrong Tom')
  await expect.element(button('Found the wrong mail')).toHaveAttribute('aria-pressed', 'true')
  answer(true)
  await button('Send').click()
  // The three requests are the refused thumbs-down, the accepted one and the feedback, which is
  // therefore at index 2.
  await expect.poll(() => ratings).toHaveLength(3)
  expect(ratings[2]).toMatchObject({ comment: 'Wrong Tom', reason: `${REASON}wrong_email_found` })
  answer(true)
  await isSettled()

  // Expects a thumbs-down that is already set. The first click withdraws it, and the second sets
  // it again and opens the form. That second request stays open, so the caller has to answer it
  // before the button can be used again.
  const rateAgain = async () => {
    await button('Bad answer').click()
    answer(true)
    await isSettled()
    await button('Bad answer').click()
  }
  await rateAgain()
  await expect.element(comment).toHaveValue('')
  await comment.fill('Wrong Ada')
  // Cancelling discards the comment but not the thumbs-down, whose request is still open and is
  // answered next.
  await button('Cancel').click()
  answer(true)
  await isSettled()
  await rateAgain()
  await expect.element(comment).toHaveValue('')
})

test('after a thumbs-up, a user who can invite others sees the offer, until another rating or answer', async () => {
  const { answer, offerEvents } = await showActions({ canInvite: true })
  const offer = page.getByRole('dialog', { name: 'Glad it helped' })
  // Each call toggles the thumbs-up and returns once the request has settled, so calls in a row
  // alternate between rating and withdrawing.
  const rate = async (name: string) => {
    await button(name).click()
    answer(true)
    await expect.element(button(name)).toHaveAttribute('aria-disabled', 'false')
  }
  await rate('Good answer')
  await expect.element(offer).toBeVisible()
  expect(offer.element().textContent).toContain('100 credits')
  // The offer is a dialog but leaves the focus on the button that was pressed.
  await expect.element(button('Good answer')).toHaveFocus()
  await rate('Good answer')
  await expect.element(offer).not.toBeInTheDocument()
  await rate('Good answer')
  await offer.getByRole('button', { name: 'Close' }).click()
  await expect.element(button('Good answer')).toHaveFocus()
  await rate('Good answer')
  await rate('Good answer')
  await offer.getByRole('button', { name: 'Invite' }).click()
  await expect.element(offer).not.toBeInTheDocument()
  expect(useWorkspaceNavigation().request.value).toEqual({ workspace: 'referral' })
  const shown = 'agent_rating_referral_prompt_shown'
  // The five presses go up, off, up, off, up, so the offer appears three times. Withdrawing the
  // first rating hides the offer without a dismissed event. Close and Invite account for the other
  // two events.
  expect(offerEvents()).toEqual([
    shown,
    shown,
    'agent_rating_referral_prompt_dismissed',
    shown,
    'agent_rating_referral_prompt_clicked',
  ])
})

test('an answer without an id can only be copied, and the button confirms the latest copy for a moment', async () => {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await showActions({ msgId: '' })
  expect(page.getByRole('button').elements()).toHaveLength(1)
  // Just the timeouts are faked, because the test still depends on real promises and on Vue's
  // updates.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => {
    vi.useRealTimers()
    write.mockRestore()
  })
  const copy = page.getByRole('button').element() as HTMLElement
  const press = async () => {
    copy.click()
    await vi.waitFor(() => expect(copy.title).toBe('Copied'))
  }
  await press()
  vi.advanceTimersByTime(1000)
  await press()
  // The second copy restarts the period of 1200 ms. Now 2199 ms have passed since the first copy
  // but 1199 since the second, so the title must still confirm. One more millisecond ends it.
  vi.advanceTimersByTime(1199)
  await nextTick()
  expect(copy.title).toBe('Copied')
  vi.advanceTimersByTime(1)
  await nextTick()
  expect(copy.title).toBe('Copy')
  // The clipboard gets the Markdown source with its asterisks, once for each press.
  expect(write.mock.calls).toEqual([['**Hi**'], ['**Hi**']])
})
