/*
 * Mounts the real prompt composer in a browser page together with `useAiWriteAgentContinuation`,
 * and checks when a waiting question reaches the text box, is sent or takes the focus. `open`
 * builds this setup for each test and hands out the switch for a busy agent, the list of sent
 * prompts and `give`, which passes in a question. The tests change the busy state or the user's
 * input and then let Vue update, since the question is applied by a watcher and not by the call
 * itself.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, ref, shallowRef } from 'vue'
import type { AgentComposerHandoff } from '#renderer/core/ports/agent-dock.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useAiWriteAgentContinuation } from './composer-handoff.ts'
import type { AgentPromptComposer, AgentSubmitPayload, AttachContext } from './prompt/composer-state.ts'
import PromptComposer from './prompt/prompt-composer.vue'

const CHECK: AgentComposerHandoff = { kind: 'send-check', question: 'Check it', title: 'Draft', context: 'C' }
const WRITING: AgentComposerHandoff = { question: 'Make it shorter', title: 'Railing', context: 'W' }
const EVENT: AttachContext = { kind: 'calendar', title: 'Meeting' }

const box = page.getByRole('textbox', { name: 'Message to the agent' })

const open = async () => {
  openPageBridge({
    tracking: { event: () => ({ success: true, data: true }) },
    log: { forward: () => ({ success: true, data: true }) },
  })
  const composer = shallowRef<AgentPromptComposer | null>(null)
  const busy = ref(false)
  const submitted: AgentSubmitPayload[] = []
  let handoff: ReturnType<typeof useAiWriteAgentContinuation> | undefined
  showComponent({
    setup() {
      handoff = useAiWriteAgentContinuation({ composer, isBusy: () => busy.value, onQueued() {} })
      return () =>
        h(PromptComposer, {
          ref: composer,
          submitBlocked: busy.value,
          onSubmit: (payload: AgentSubmitPayload) => void submitted.push(payload),
        })
    },
  })
  await expect.element(box).toBeVisible()
  if (!composer.value || !handoff) throw new Error('There is no composer')
  // `target` is a ref that holds a function. It is kept out of the result so that tests pass
  // questions through `give`, which also waits.
  const { target, ...rest } = handoff
  /** Resolves when the question is in the composer, if nothing blocks it. */
  const give = async (request: AgentComposerHandoff): Promise<void> => {
    target.value(request)
    // One tick is not enough: the watcher itself awaits a tick before it calls `apply`.
    await nextTick()
    await nextTick()
  }
  return { composer: composer.value, busy, submitted, give, ...rest }
}

test('a send check replaces an automatic context at once, while other questions wait for it', async () => {
  const { composer, submitted, give, needsReplacement, apply } = await open()
  composer.setAttachContext(EVENT, { automatic: true })
  await give(CHECK)
  const attachContext = { kind: 'send-check', title: 'Draft', content: 'C' }
  // `splice(0)` also empties the list, so the check at the end of this test sees only what the
  // second question sends.
  expect(submitted.splice(0)).toMatchObject([{ text: 'Check it', attachContext }])

  composer.setAttachContext(EVENT, { automatic: true })
  composer.setSkill({ slug: 'sum-up', displayName: 'Sum up', bodyMd: 'Sum it up.' })
  await give(WRITING)
  await expect.element(box).toHaveValue('')
  expect(needsReplacement.value).toBe(true)
  // Replacing first clears the old prompt, which is why the skill set above is gone afterwards.
  expect(apply({ replace: true })).toBe(true)
  await expect.element(box).toHaveValue('Make it shorter')
  await expect.element(box).toHaveFocus()
  await expect.element(page.getByText('Railing')).toBeVisible()
  await expect.element(page.getByText('Sum up')).not.toBeInTheDocument()
  // `WRITING` has no kind, so it is filled in as `ai-write` and left for the user to edit and
  // send.
  expect(submitted).toEqual([])
})

test("the latest question waits for the agent and for the user's text, and is asked once", async () => {
  const { busy, submitted, give, pending, apply, cancel } = await open()
  busy.value = true
  await give(WRITING)
  // There is a single waiting slot, so this question displaces `WRITING`, which is never asked.
  await give(CHECK)
  // `replace` overrides the user's text but not a busy agent.
  expect(apply({ replace: true })).toBe(false)
  await box.fill('My own words')
  busy.value = false
  await nextTick()
  await nextTick()
  await expect.element(box).toHaveValue('My own words')
  expect([submitted.length, pending.value]).toEqual([0, CHECK])

  // Sending empties the box, which lets the watcher apply the waiting question and send it second.
  await page.getByRole('button', { name: 'Send' }).click()
  await expect.poll(() => submitted.map(({ text }) => text)).toEqual(['My own words', 'Check it'])

  busy.value = true
  await give(CHECK)
  cancel()
  busy.value = false
  await nextTick()
  await nextTick()
  expect(submitted).toHaveLength(2)
})

test('a question that had to wait for the agent does not take the focus from a user who has continued to type', async () => {
  const { busy, submitted, give } = await open()
  const mail = document.body.appendChild(document.createElement('textarea'))
  const giveWhileBusy = async (question: AgentComposerHandoff, writesOn = true) => {
    busy.value = true
    // The question must come before the typing, because a new question resets the note that the
    // user has written on.
    await give(question)
    mail.focus()
    if (writesOn) await userEvent.keyboard('x')
    busy.value = false
  }
  await giveWhileBusy(CHECK, false)
  await expect.element(box).toHaveFocus()

  await giveWhileBusy(CHECK)
  // The first `CHECK` of this test counts too, hence two.
  await expect.poll(() => submitted.length).toBe(2)
  await nextTick()
  expect(document.activeElement).toBe(mail)
  await giveWhileBusy(WRITING)
  await expect.element(box).toHaveValue('Make it shorter')
  expect(document.activeElement).toBe(mail)
  mail.remove()
})
