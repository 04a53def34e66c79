/*
 * Page tests for leaving a reply while the assistant's answer is unfinished or not yet accepted.
 * openReply mounts the composer and its toolbar on a faked bridge, sends the prompt "Say yes" and
 * waits until that request has arrived. The tests then play the assistant by pushing events, and
 * read from the shared list of recorded calls whether the message got out. Both tests run once for
 * each entry of WAYS, so every way out has to meet the same rules.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, reactive, shallowRef } from 'vue'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import type { AiDraftWriteStart } from '#shared/types/ai-write.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailComposeToolbar from '../compose-toolbar.vue'
import InlineComposer from '../inline-composer.vue'

const ACCOUNT = exampleAccount('gmail', [])
const ORIGIN = exampleEmail('origin', 0, { accountId: ACCOUNT.id, htmlBody: '<p>Thursday?</p>' })

const panel = page.getByRole('region', { name: 'Write with the assistant' })
const prompt = panel.getByRole('textbox')
const button = (name: string) => page.getByRole('button', { name, exact: true })

beforeEach(async () => {
  applyConfirmed({ aiWriteAutoOpenOnReply: false })
  await page.viewport(900, 700)
})

const openReply = async () => {
  const requests: AiDraftWriteStart[] = []
  /** Records to whom the message was sent, or which people were reviewed. */
  const left: string[] = []
  const note = (way: string, { to, cc, bcc }: Readonly<Record<'to' | 'cc' | 'bcc', unknown>>) =>
    left.push([way, to, cc, bcc].join(' | '))
  const { push } = openPageBridge({
    userCenter: { getInfo: () => ({ isDogfood: true }) as UserCenterInfo },
    config: { getDogfoodPrefs: () => ({}) },
    aiDraftWrite: {
      start(request) {
        requests.push(request)
        return { success: true, data: true }
      },
      cancel: () => ({ success: true, data: true }),
    },
    sendCheck: {
      review(_, { to, cc, bcc }) {
        note('reviewed', { to, cc, bcc })
        // Never settles, so a check stays pending and the test sees only that it was asked for.
        return new Promise(() => {})
      },
    },
    mail: {
      scheduleSend(message) {
        // The empty cc and bcc come before the spread, so that those of the message win where it
        // has them.
        note('scheduled', { cc: '', bcc: '', ...message })
        // The call is recorded before it is refused, so the list holds attempts and not
        // deliveries.
        return { success: false, error: { message: 'No answer' } }
      },
      searchContacts: () => ({ success: true, data: [] }),
      searchContactsRemote: () => ({ success: true, data: [] }),
    },
  })
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  const bar = reactive({ canSend: false })
  showComponent(() =>
    h('div', { style: 'display: flex; flex-direction: column; block-size: 600px; inline-size: 800px' }, [
      h(InlineComposer, {
        mode: 'reply',
        originMail: ORIGIN,
        accounts: [ACCOUNT],
        ref: composer,
        // The composer reports whether it can send, and the reactive bar hands that on to the
        // toolbar, which is its sibling.
        onCanSendChange: (canSend: boolean) => {
          bar.canSend = canSend
        },
      }),
      h(MailComposeToolbar, {
        canSend: bar.canSend,
        onSend: () => composer.value?.send(),
        onCheck: () => composer.value?.checkMessage(),
      }),
    ]),
  )
  await expect.element(button('Check')).toBeEnabled()
  composer.value?.openAiWrite()
  await userEvent.fill(prompt, 'Say yes')
  await userEvent.keyboard('{Enter}')
  // The pushed events take their reqId from this first request. Pushed earlier, they would carry
  // an empty one.
  await expect.poll(() => requests.length).toBe(1)
  return {
    left,
    // A chunk alone leaves the answer unfinished; only finish ends it.
    answer: (data: string) =>
      push('aiDraftWrite', 'onEvent', { reqId: requests[0]?.reqId ?? '', type: 'chunk', data }),
    finish: () => push('aiDraftWrite', 'onEvent', { reqId: requests[0]?.reqId ?? '', type: 'done' }),
    openAssistant: () => composer.value?.openAiWrite(),
    // 86,400,000 ms is 24 hours ahead.
    schedule: () => composer.value?.scheduleSend(new Date(Date.now() + 86_400_000).toISOString()),
  }
}

type Reply = Awaited<ReturnType<typeof openReply>>

const WAYS: Readonly<Record<string, (reply: Reply) => unknown>> = {
  Send: () => button('Send').click(),
  'a double click on Send': () => button('Send').dblClick(),
  'the keys of Send': async () => {
    // Keys go to the focused element, so the message must have the focus first.
    page.getByRole('textbox', { name: 'Message', exact: true }).element().focus()
    // Holds Enter for three keydowns while Control is down, as a key that repeats does.
    await userEvent.keyboard('{Control>}{Enter>3/}{/Control}')
  },
  'Send later': ({ schedule }) => schedule(),
  Check: () => button('Check').click(),
}

test.for(Object.entries(WAYS))(
  'an answer that is still being written does not leave, nor does an empty reply: %s',
  async ([, leave]) => {
    const reply = await openReply()
    // The paragraph is left open and finish is not called, so the answer still counts as being
    // written.
    reply.answer('<bcc>eve@post.example</bcc><p>Hello, thank you')
    await expect.element(page.getByText('Hello, thank you')).toBeVisible()
    await leave(reply)
    await expect
      .element(page.getByRole('alert'))
      .toHaveTextContent('The assistant was still writing, so nothing was sent.')
    expect(reply.left).toEqual([])
    await expect.element(page.getByText('Hello, thank you')).not.toBeInTheDocument()
    reply.openAssistant()
    // The partial answer is gone, but the prompt is kept for another try.
    await expect.element(prompt).toHaveValue('Say yes')
  },
)

test.for(Object.entries(WAYS))(
  'people whom an answer adds get the message only after the user has seen them: %s',
  async ([, leave]) => {
    const reply = await openReply()
    reply.answer('<bcc>eve@post.example</bcc><p>Fine with me.</p>')
    reply.finish()
    await expect.element(button('Accept')).toBeVisible()
    await leave(reply)
    await expect
      .element(page.getByRole('alert'))
      .toHaveTextContent('The assistant has changed the recipients. Check them, then send again.')
    await expect.element(page.getByText('eve@post.example').first()).toBeVisible()
    await nextTick()
    expect(reply.left).toEqual([])
    // The same way out works the second time, now that the added address has been shown.
    await leave(reply)
    await expect.poll(() => reply.left).toHaveLength(1)
    // Leaves the first word open, since it is "reviewed" or "scheduled" depending on the way.
    expect(reply.left[0]).toMatch(/ \| Ben <ben@mail.test> \| {2}\| eve@post.example$/)
  },
)
