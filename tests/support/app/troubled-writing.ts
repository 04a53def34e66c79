// Writes messages with an assistant whose answers are damaged, and checks at every step for text that the user has not
// accepted.

import { deepStrictEqual, doesNotMatch, strictEqual } from 'node:assert'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import type { ComposeDraftSnapshot } from '#shared/types/compose.ts'
import type { SeededRandom } from '../seeded-random.ts'
import { waitFor } from '../wait-for.ts'
import { openComposerWindow } from './composer-window.ts'
import type { TestApp } from './start-app.ts'
import { troubleAnswers } from './troubled-answers.ts'

/**
 * Exists in the page, so it can be used just inside functions passed to `page.evaluate`.
 */
declare const vedovudBridge: VedovudBridge

const BODIES = [
  '<p>Hello <b>Ada</b>,</p><p><br></p><p>how <a href="https://x.example">are <i>you</i></a> <u>all</u>?</p>',
  '<div>one<br>two <b>three</b><br><br>four</div><div><div>five</div>six</div>',
  '<ul><li>One</li><li>Two<ol><li>Three</li></ol></li></ul><p>Four</p>',
  '<table><tbody><tr><td>a</td><td><p>b</p>c</td></tr></tbody></table><p>d</p>',
]
/** The user's possible actions while an answer waits for its next piece, and after it has ended. */
const EARLY = ['wait', 'wait', 'wait', 'stop', 'type', 'look away', 'discard', 'send'] as const
/**
 * "accept" falls back to discarding when there is no button for it, and "ask more" leaves the
 * panel open for the next turn.
 */
const LATE = ['accept', 'accept', 'discard', 'send', 'ask more'] as const

/**
 * Markup of the assistant's editing and of the damaged answers. None of it may be in an accepted
 * draft or in a request to save or send.
 */
const TRACES = /ai-generated|ai-original|ai-edit|ai-write|AI_WRITE|data-ai|onerror|<script|<style/i
const [SAVE, SEND] = ['POST /api/vu-zodar/emails/draft/upsert', 'POST /api/vu-zodar/emails/send'] as const

/** Selects a part of the text. Runs in the page. Both positions are fractions of the text's length. */
const select = (from: number, to = from) => `{
  const editor = document.querySelector('.composer .editor')
  const walker = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
  const texts = []
  while (walker.nextNode())
    if (!walker.currentNode.parentElement.closest('[data-ai-edit-anchor], [id^=ai-]')) texts.push(walker.currentNode)
  const length = texts.reduce((sum, text) => sum + text.length, 0)
  const place = share => {
    let left = Math.round(share * length)
    for (const text of texts) {
      if (left <= text.length) return [text, left]
      left -= text.length
    }
  }
  editor.focus()
  getSelection().setBaseAndExtent(...place(${from}), ...place(${to}))
}`

/**
 * Sends the message, and returns the text before and after that, and whether recipients were added. Runs in the page.
 */
const SEND_WHAT_SHOWS = `(async () => {
  const readShown = () => {
    const shown = document.querySelector('.composer .editor').cloneNode(true)
    for (const panel of shown.querySelectorAll('[data-ai-edit-anchor]')) panel.remove()
    // The original text stays until the answer has some text.
    if (shown.querySelector('[id^=ai-generated]')?.textContent.trim())
      for (const old of shown.querySelectorAll('[id^=ai-original], [data-ai-write-change=deleted]')) old.remove()
    return shown.textContent
  }
  const readPeople = () => {
    const { to, cc, bcc } = composerHost.composer().snapshot()
    return JSON.stringify([to, cc, bcc])
  }
  const isWriting = document.querySelector('.ai-panel .spinner') !== null
  const [before, people] = [readShown(), readPeople()]
  void composerHost.composer().send()
  const after = readShown()
  // The rows of recipients change with the next render.
  await new Promise(resolve => setTimeout(resolve))
  return { before, after, isWriting, hasOthers: readPeople() !== people }
})()`

/** A script that runs in the page. */
const LOOK_AWAY = `({
  isWriting: document.querySelector('.ai-panel .spinner') !== null,
  parked: composerHost.composer().captureAiWriteState(),
})`

/** A script that runs in the page. */
const readText = (html: string) =>
  `new DOMParser().parseFromString(${JSON.stringify(html)}, 'text/html').body.textContent`

/**
 * Also drops zero-width characters, which `\s` does not fully cover, so texts compare by their
 * visible letters.
 */
const withoutSpace = (text: string): string => text.replace(/[\s\u200b\ufeff]+/g, '')

/** Removes line breaks at the end, because one can be left, invisibly, where the assistant was. */
const withoutLastBreaks = (html: string): string => html.replace(/<br>(?=<\/)/g, '')

/**
 * Keeps just the fields that the user writes. A line break before a closing tag and the kind of
 * space do not count as a change.
 */
const comparable = ({ to, cc, bcc, subject, body }: ComposeDraftSnapshot) => ({
  ...{ to, cc, bcc, subject },
  body: withoutLastBreaks(body).replaceAll('&nbsp;', ' '),
})

/**
 * A character that is in none of the bodies or answers, so removing it takes away just what `type`
 * has added.
 */
const TYPED = 'ʬ'
const withoutTyped = ({ body, ...rest }: ReturnType<typeof comparable>) => ({
  ...rest,
  body: body.replaceAll(TYPED, ''),
})

type Shown = Readonly<{ before: string; after: string; isWriting: boolean; hasOthers: boolean }>

/**
 * How often each action was completed. The choices are random, so with few turns a count can stay
 * at zero.
 */
export type TroubledWriting = Readonly<{ accepted: number; discarded: number; sent: number; saved: number }>

/**
 * Writes and sends messages, and throws as soon as a text is somewhere without the user's consent. `hostFolder` comes
 * from `buildComposerHost`.
 */
export const writeInTrouble = async (
  app: TestApp,
  hostFolder: string,
  accountId: string,
  random: SeededRandom,
  turns: number,
): Promise<TroubledWriting> => {
  const { requests } = app.backend
  const page = app.page()
  // Without a delay for undoing, the request that `send` waits for follows directly.
  await page.evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(0))
  await page.evaluate(() => vedovudBridge.config.setDogfoodPref('vedovud-send-check-enabled', false))
  const composer = await openComposerWindow(page, hostFolder)
  const prepareAnswer = troubleAnswers(app.backend, random)
  const panel = page.getByRole('region', { name: 'Write with the assistant' })
  const promptField = panel.getByRole('textbox')
  const inPanel = (name: string) => panel.getByRole('button', { name, exact: true })
  /** Stops the answer, which can also end by itself at the same moment. */
  const stop = () =>
    inPanel('Stop').evaluateAll(buttons => (buttons[0] as { click(): void } | undefined)?.click())
  // `sent` is also the number of send requests expected so far, by which `send` finds its own
  // request.
  const count = { accepted: 0, discarded: 0, sent: 0, saved: 0 }
  // The words of answers without consent. A word enters before its request and leaves when the
  // user accepts the answer or sends the message with the finished answer in it. What remains is
  // searched for in the requests at the end.
  const unwanted = new Set<string>()
  /** The answers of the open panel so far. An earlier one returns if the next one is empty. */
  let offered: string[] = []

  /** The draft as the user has written or accepted it. */
  let own = { to: [], cc: [], bcc: [], subject: '', body: '' } as ReturnType<typeof comparable>
  // Undefined until the first upload of a message. Later uploads pass the id on, so they update
  // the same draft.
  let emailId: string | undefined

  const startMessage = async (): Promise<void> => {
    await composer.open({
      mode: 'new',
      activeAccountId: accountId,
      prefillTo: ['ada@mail.test'],
      prefillSubject: 'Plan',
      prefillBody: random.pick(BODIES),
    })
    // The signature is part of the draft. A snapshot taken before it appears would make the next
    // comparison with `own` fail.
    await waitFor('the signature', async () =>
      (await composer.editor.textContent())?.includes('Kind regards'),
    )
    emailId = undefined
    own = comparable(await composer.snapshot())
  }

  // Checks on each call that the draft is exactly what the user has agreed to, but uploads it in
  // only about three of ten calls. The other steps call this after a change to prove that nothing
  // leaked into the draft.
  const save = async (): Promise<void> => {
    const draft = await composer.snapshot()
    deepStrictEqual(comparable(draft), own)
    if (random.chance(0.7)) return
    const data = { ...draft, contentType: 'html' as const, autoSave: true, emailId }
    const saved = await page.evaluate(sent => vedovudBridge.mail.upsertDraft(sent), data)
    if (!saved.success) throw new Error(saved.error.message)
    emailId = saved.data.emailId
    count.saved++
  }

  /** Sends the message. An unfinished answer counts as not offered. */
  const send = async (): Promise<void> => {
    const { before, after, isWriting, hasOthers } = await page.evaluate<Shown>(SEND_WHAT_SHOWS)
    // While the answer is still being written, the message must go out as the user's own draft.
    // Otherwise the text on the screen is what the user agrees to by sending.
    const expected = isWriting ? await page.evaluate<string>(readText(own.body)) : after
    // Sending must not change a finished text in front of the user.
    if (!isWriting) strictEqual(withoutSpace(after), withoutSpace(before))
    // If the assistant has added recipients, the first attempt just shows them and a notice. The
    // count of requests proves that nothing was sent yet, and the second attempt sends the
    // message.
    if (hasOthers) {
      await page.getByText('The assistant has changed the recipients.').waitFor()
      strictEqual(isWriting, false)
      strictEqual(requests.to(SEND).length, count.sent)
      await page.evaluate('void composerHost.composer().send()')
    }
    const request = await requests.waitFor(SEND, count.sent + 1)
    const { body } = recordOf(request.json())
    const sent = await page.evaluate<string>(readText(textOf(body)))
    strictEqual(withoutSpace(sent), withoutSpace(expected))
    doesNotMatch(textOf(body), TRACES)
    // Sending a finished answer counts as accepting it. The words of an unfinished one stay
    // unwanted.
    if (!isWriting) for (const word of offered) unwanted.delete(word)
    count.sent++
    // Starts over with a fresh message, which also resets `own` and `emailId`.
    await startMessage()
  }

  const discard = async (): Promise<void> => {
    await promptField.press('Escape')
    const confirmation = panel.getByRole('alertdialog')
    // The question does not come up in each case, so its absence is accepted.
    if (await confirmation.isVisible()) await confirmation.getByRole('button', { name: 'Discard' }).click()
    await panel.waitFor({ state: 'detached' })
    // `own` was not touched, so this proves that discarding has brought the earlier draft back.
    await save()
    count.discarded++
  }

  const accept = async (): Promise<void> => {
    await inPanel('Accept').click()
    await panel.waitFor({ state: 'detached' })
    // All words of the panel are released, because the accepted text can stem from an earlier
    // answer if the last one was empty.
    for (const word of offered) unwanted.delete(word)
    const draft = await composer.snapshot()
    doesNotMatch(draft.body, TRACES)
    // From here on the accepted text counts as the user's own, so later comparisons start from it.
    own = comparable(draft)
    count.accepted++
  }

  const type = async (): Promise<void> => {
    // Picks a caret position in steps of a thousandth of the text. `select` skips the assistant's
    // elements, so the typing goes into the user's text.
    await page.evaluate(select(random.below(1001) / 1000))
    await page.keyboard.type(TYPED)
    const draft = comparable(await composer.snapshot())
    // The position of the typed character is not predicted. Both sides are compared without it,
    // which shows that typing has changed nothing else.
    deepStrictEqual(withoutTyped(draft), withoutTyped(own))
    own = draft
  }

  /** Opens another message and returns. An unfinished answer is then no longer offered. */
  const lookAway = async (): Promise<void> => {
    // Captures the assistant's state before the composer opens another message, because `open`
    // below needs it to restore the panel.
    const { parked, isWriting } = await page.evaluate<{ parked: object; isWriting: boolean }>(LOOK_AWAY)
    // The word leaves `offered` but stays in `unwanted`, so accepting or sending later does not
    // excuse it.
    if (isWriting) offered.pop()
    await composer.open({
      mode: 'draft',
      activeAccountId: accountId,
      initialDraft: { ...(await composer.snapshot()), html: own.body, text: '', isEdited: true },
      currentEmailId: emailId ?? 'saved',
      aiWriteRestore: { ...parked, key: 'draft', capturedAt: Date.now() },
    })
    // The restored state must bring the panel back, and the draft below it must still equal `own`.
    await panel.waitFor()
    await save()
  }

  await startMessage()
  for (let turn = 0; turn < turns; turn++) {
    // The closing "x" keeps words apart in a text search: "word1" would also be found in "word10",
    // but "word1x" is not in "word10x".
    const word = `word${turn}x`
    unwanted.add(word)
    const answer = prepareAnswer(word)
    try {
      // A panel left open by "ask more" goes on with the same selection, and its answers add up in
      // `offered`.
      if (!(await panel.isVisible())) {
        offered = []
        const from = random.below(1001) / 1000
        // Equal positions give a caret and different ones a selection, which can also run
        // backwards.
        await page.evaluate(select(from, random.chance() ? from : random.below(1001) / 1000))
        await page.evaluate('composerHost.composer().openAiWrite()')
        // Opening the panel alone must not change the draft.
        await save()
      }
      offered.push(word)
      await promptField.fill('Write')
      await promptField.press('Enter')
      await answer.waits
      // The answer is paused here, with a part of it possibly on the screen, and the draft must
      // not contain that part.
      await save()
      const early = random.pick(EARLY)
      if (early === 'send') await send()
      else if (early === 'discard') await discard()
      else {
        if (early === 'stop') await stop()
        if (early === 'type') await type()
        if (early === 'look away') await lookAway()
        // Released after the early action, so the rest of the answer meets an editor that was
        // stopped, changed or reopened.
        answer.goOn()
        // A silent answer does not end by itself, so without this the wait for the button to go
        // away would time out.
        if (answer.fallsSilent) await stop()
        await inPanel('Stop').waitFor({ state: 'detached' })
        await save()
        // Writing over or beside a selection closes the panel.
        if (!(await panel.isVisible())) continue
        // An answer can end without anything to accept, for example when it was empty.
        const isShown = await inPanel('Accept').isVisible()
        const late = random.pick(LATE)
        if (late === 'accept' && isShown) await accept()
        else if (late === 'send') await send()
        else if (late !== 'ask more') await discard()
      }
    } finally {
      // Also reached after an early send or discard, a `continue` or a failed check. Without it, a
      // paused answer would keep its response open.
      answer.goOn()
      answer.end()
    }
  }

  // Several answers set this variable through a script or an image error, so a value would mean
  // that their code ran.
  strictEqual(await page.evaluate('window.hacked'), undefined)
  // Searches the raw bodies of the requests, which also covers fields that the comparisons of
  // drafts leave out.
  for (const request of [...requests.to(SAVE), ...requests.to(SEND)]) {
    const text = request.body.toString()
    doesNotMatch(text, TRACES)
    for (const word of unwanted) strictEqual(text.includes(word), false, `${word} has left the editor`)
  }
  return count
}
