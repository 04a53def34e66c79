// Proposes changes to a draft without a model. The words of the user's prompt choose what is changed, and only
// a few words of the text are replaced.

import { setTimeout as pause } from 'node:timers/promises'
import { z } from 'zod'
import { angleAddressesIn } from '#shared/mail/addresses.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import type { DraftMutation, DraftOperation } from '#shared/types/ai-write.ts'
import { textOfHtml } from '../../html-text.ts'
import type { UserStore } from '../../store/user-store.ts'
import type { NamedEvent } from '../event-stream-answer.ts'
import { scriptedText } from '../scripted-text.ts'
import { findPerson, findSubject, firstSentenceOf, fittingSentence, writeReply } from './script.ts'
import { applyChanges, Conversation, canCombine, readWaitingChanges, WHOLE_BODY } from './waiting-proposal.ts'
import { WritingRequest } from './writing-request.ts'

export const ProposalRequest = WritingRequest.extend({
  chat_history: Conversation,
  editor_revision: z.string(),
  editor_segments: z.array(z.object({ id: z.string(), kind: z.string(), html: z.string() })),
  editor_selections: z.array(z.object({ id: z.string(), text: z.string() })),
  editor_anchors: z.array(z.object({ id: z.string() })),
})

type ProposalRequest = z.infer<typeof ProposalRequest>
type Part = ProposalRequest['editor_segments'][number]
type Script = (request: ProposalRequest, writer: string) => DraftOperation | undefined

const CONTRACT_VERSION = 'ai-write-2'
const PREVIEW_COUNT = 12
const PREVIEW_MS = 120

/** Yields the events of a proposal. A person who watches gets them no faster than one can read. */
export async function* proposeByScript(
  request: ProposalRequest,
  store: UserStore,
  signal: AbortSignal,
): AsyncGenerator<NamedEvent> {
  const { user_prompt: prompt, editor_revision: base_revision } = request
  const takeTime = async () => {
    if (store.sample?.isLifelike) await pause(PREVIEW_MS, undefined, { signal })
  }
  const createStageEvent = (stage: string, more?: object): NamedEvent => ({
    event: 'status',
    data: { stage, ...more },
  })

  yield createStageEvent('reading')
  await takeTime()
  if (/\b(look up|calendar|contacts?)\b/i.test(prompt)) {
    yield createStageEvent('retrieving', { tools: ['calendar_availability', 'search_contacts'] })
    await takeTime()
  }
  yield createStageEvent('writing')
  const waiting = readWaitingChanges(request)
  const operation = chooseOperation(applyChanges(request, waiting), store.user.name)
  const kept = waiting.filter(change => canCombine(change, operation))
  const proposal: DraftMutation = {
    contract_version: CONTRACT_VERSION,
    request_id: crypto.randomUUID(),
    base_revision,
    summary: scriptedText('Here is what I would change.'),
    operations: [...kept, operation],
  }
  if ('html' in operation)
    for (const html of growInSteps(operation.html)) {
      yield { event: 'preview', data: { ...proposal, operations: [{ ...operation, html }] } }
      await takeTime()
    }
  yield createStageEvent('checking')
  yield { event: 'mutation', data: proposal }
  yield { event: 'done', data: {} }
}

/** The answer that makes the client ask for a plain text instead. */
export const WITHOUT_PROPOSALS: readonly NamedEvent[] = [
  { event: 'error', data: { message: 'model_writes_text_only', fallback: 'v1' } },
  { event: 'done', data: {} },
]

const askBack = (question: string): DraftOperation => ({
  type: 'ask_clarification',
  question: scriptedText(question),
})

/** Adds the named person to the copy recipients and keeps all others. */
const addRecipient: Script = ({ user_prompt, to, cc, bcc }) => {
  const person = findPerson(user_prompt)
  if (!person) return askBack('Who shall get a copy?')
  const [bareTo, bareCc, bareBcc] = [to, [...cc, person], bcc].map(people =>
    people.map(entry => angleAddressesIn(entry)[0]?.address ?? entry),
  )
  return { type: 'set_recipients', to: bareTo ?? [], cc: bareCc ?? [], bcc: bareBcc ?? [] }
}

const insertAtCaret: Script = ({ text_before_cursor, editor_anchors: [anchor] }) =>
  anchor && text_before_cursor.trim()
    ? { type: 'insert_at_anchor', target_id: anchor.id, html: ` ${fittingSentence()}` }
    : undefined

const changePart =
  (isMeant: (part: Part) => boolean): Script =>
  ({ user_prompt, editor_segments }) => {
    const part = editor_segments.find(isMeant)
    return part && { type: 'replace_body', target_id: part.id, html: rewrite(part.html, user_prompt) }
  }

const changeText = (request: ProposalRequest, writer: string): DraftOperation => {
  const { user_prompt: prompt, editor_selections, editor_segments } = request
  const preview_mode = /\bparagraphs?\b/i.test(prompt) ? 'paragraph' : 'word'
  const [selection] = editor_selections
  if (selection) {
    const isInLine = !/^\s*<(?:p|div|ul|ol|table|blockquote)\b/i.test(selection.text)
    const html = rewrite(selection.text, prompt, isInLine)
    return { type: 'replace_selection', target_id: selection.id, html, preview_mode }
  }
  const text = editor_segments.map(({ kind, html }) => (kind === 'paragraph' ? html : '')).join('')
  const words = textOfHtml(text) ? rewrite(text, prompt) : writeReply(request, writer)
  // Pictures must stay: the user has not asked to remove them.
  const lostPictures = (text.match(/<img\b[^>]*>/g) ?? []).filter(picture => !words.includes(picture))
  const html = words + lostPictures.join('')
  return { type: 'replace_body', target_id: WHOLE_BODY, html, preview_mode }
}

const SCRIPTS: readonly (readonly [words: RegExp, script: Script])[] = [
  [/\bask me\b/i, () => askBack('Which day suits you best?')],
  [
    /\b(?:good|fine|right)\?/i,
    () => ({ type: 'no_change', message: scriptedText('I would leave it as it is.') }),
  ],
  [/\bsubject\b/i, ({ user_prompt }) => ({ type: 'set_subject', subject: findSubject(user_prompt) })],
  [/\b(?:cc|copy|recipients?)\b/i, addRecipient],
  [/\bsignature\b/i, changePart(({ kind }) => kind === 'signature')],
  [/\bbelow\b/i, changePart(({ id }) => id.endsWith('below'))],
  [/\b(?:insert|add|continue)\b/i, insertAtCaret],
]

const chooseOperation = (request: ProposalRequest, writer: string): DraftOperation => {
  const [, script = changeText] = SCRIPTS.find(([words]) => words.test(request.user_prompt)) ?? []
  return script(request, writer) ?? changeText(request, writer)
}

const FORMAL_WORDS: readonly (readonly [words: RegExp, formal: string])[] = [
  [/\b(?:Hi|Hey|Hello)\b/g, 'Dear'],
  [/\b([Tt])hanks\b/g, '$1hank you'],
  [/\b([Cc])an['’]t\b/g, '$1annot'],
  [/\b([Ww])on['’]t\b/g, '$1ill not'],
  [/n['’]t\b/g, ' not'],
  [/['’]ll\b/g, ' will'],
  [/['’]re\b/g, ' are'],
  [/['’]m\b/g, ' am'],
  [/\b(?:Bye|Cheers)\b/g, 'Kind regards'],
]

/**
 * Replaces words and keeps all tags, unless the text gets shorter or has to fit into one line of the draft.
 */
const rewrite = (html: string, prompt: string, isInLine = false): string => {
  const text = html.replaceAll(scriptedText(''), '')
  const isShorter = /\bshort/i.test(prompt)
  if (!isShorter && !(isInLine && /<\/(?:p|div|li)>/i.test(text))) return markStart(rephrase(text))
  const lines = textOfHtml(text)
    .split('\n')
    .filter(line => line.trim())
    .map(line => escapeHtml(isShorter ? firstSentenceOf(line) : rephrase(line)))
  return markStart(isInLine ? lines.join('<br>') : lines.map(line => `<p>${line}</p>`).join(''))
}

const rephrase = (html: string): string =>
  html.replace(/<[^>]*>|[^<]+/g, piece =>
    piece.startsWith('<')
      ? piece
      : FORMAL_WORDS.reduce((text, [words, formal]) => text.replace(words, formal), piece),
  )

const markStart = (html: string): string => html.replace(/^(?:\s|<[^>]*>)*/, tags => tags + scriptedText(''))

/** Returns the growing text after each of a few steps. */
const growInSteps = (html: string): ReadonlySet<string> => {
  const pieces = html.match(/<[^>]*>|\s*[^\s<]+|\s+/g) ?? []
  const ends = Array.from({ length: PREVIEW_COUNT }, (_, step) =>
    Math.ceil((pieces.length * (step + 1)) / PREVIEW_COUNT),
  )
  return new Set(ends.map(end => pieces.slice(0, end).join('')))
}
