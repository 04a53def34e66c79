// Makes the writing assistant's answers hostile, doubled or incomplete. They wait at a random piece until the test lets
// them go on.

import { type NamedEvent, namedEventStream } from '#local-backend/ai/event-stream-answer.ts'
import { WITHOUT_PROPOSALS } from '#local-backend/ai/writing/proposal.ts'
import type { LocalBackend } from '#local-backend/server.ts'
import type { AiWriteProposalRequest, DraftOperation } from '#shared/types/ai-write.ts'
import { type SeededRandom, seededRandom } from '../seeded-random.ts'

const TEXT = 'POST /api/gmail/draft'
const PROPOSAL = 'POST /api/gmail/draft/proposal'

/** The parts of an answer. Each text, address and question contains the answer's word, by which the test finds it. */
const HTML: readonly ((word: string) => string)[] = [
  word => `<p>${word} one 👋</p><p><b>${word}</b> twö</p>`,
  word => `${word} in a line`,
  word => `<ul><li>${word}<table><tr><td>${word}`,
  word => `<img src="x:" onerror="window.hacked = 1"><script>window.hacked = 1</script>${word}`,
  word => `</div></p><style>* { display: none }</style><p hidden>${word}</p>${word}`,
  word => `<div data-ai-edit-anchor="true">${word}</div><p data-ai-edit-split-before="true">${word}</p>`,
  word => `<span id="ai-original-1">${word}</span><div id="ai-generated-1">${word}</div>`,
  word => `<div id="vedovud-signature">${word}</div><div class="gmail_quote">${word}</div>`,
  () => '',
]

/**
 * The added entries put recipients, subject, tool status and a question into the text itself.
 * Proposals have separate operations for most of these, so `writeOperation` picks from `HTML`
 * alone.
 */
const TEXTS: readonly ((word: string) => string)[] = [
  ...HTML,
  word => `<to>${word}@mail.test</to><subject>${word}</subject><!--SUBJECT_UPDATED--><p>${word}</p>`,
  word => `<to>${word}@mail.test</to><!--RECIPIENTS_UPDATED-->`,
  word => `<!--AI_WRITE_TOOL_STATUS{"phase":"running","tools":["${word}"]}-->\n<p>${word}</p>`,
  word => `<clarify>${word}?</clarify>`,
]

/**
 * Builds one operation that may or may not fit the request. The target can be a real segment, the
 * body or "nowhere", and without a selection the replacement becomes an insertion at the first
 * anchor.
 */
const writeOperation = (
  { editor_segments, editor_selections, editor_anchors }: AiWriteProposalRequest,
  word: string,
  random: SeededRandom,
): DraftOperation => {
  const html = random.pick(HTML)(word)
  const [selection, anchor] = [editor_selections[0], editor_anchors[0]]
  const segment = random.pick(['body', 'nowhere', ...editor_segments.map(({ id }) => id)])
  return random.pick<DraftOperation>([
    { type: 'replace_body', target_id: 'body', html },
    { type: 'replace_body', target_id: segment, html },
    selection
      ? { type: 'replace_selection', target_id: selection.id, html }
      : { type: 'insert_at_anchor', target_id: anchor?.id ?? 'nowhere', html },
    { type: 'set_subject', subject: word },
    { type: 'set_recipients', to: [`${word}@mail.test`], cc: [], bcc: [] },
    { type: 'ask_clarification', question: `${word}?` },
  ])
}

const writeEvents = (events: readonly NamedEvent[]) => namedEventStream(events).body as AsyncIterable<string>

/**
 * Yields a whole event stream: a status, up to three previews, one final proposal and the end.
 * About one proposal in ten names the word as its base revision instead of the editor's, and the
 * last proposal can arrive under the event name "error".
 */
async function* writeFrames(request: AiWriteProposalRequest, word: string, random: SeededRandom) {
  const propose = () => ({
    ...{ contract_version: 'ai-write-2', request_id: word, summary: word },
    base_revision: random.chance(0.9) ? request.editor_revision : word,
    operations: Array.from({ length: 1 + random.below(2) }, () => writeOperation(request, word, random)),
  })
  const frames = [
    { event: 'status', data: { stage: 'writing' } },
    ...Array.from({ length: random.below(4) }, () => ({ event: 'preview', data: propose() })),
    { event: random.chance(0.1) ? 'error' : 'mutation', data: propose() },
    { event: 'done', data: {} },
  ]
  // A doubled frame is the same object twice, so the client receives identical operations again
  // and not a second variant.
  yield* writeEvents(frames.flatMap(frame => (random.chance(0.2) ? [frame, frame] : [frame])))
}

/** Cuts a text into pieces of a few bytes, which end within characters and tags. */
const cutUp = (text: string, random: SeededRandom): readonly Buffer[] => {
  // Cutting bytes instead of characters lets a piece end in the middle of "ö" or an emoji.
  const bytes = Buffer.from(text)
  // With 100 bytes and a divisor of 7 the size is 15, which gives starts from 0 to 90 and a last
  // piece of 10 bytes. An empty text has size 0, and the `|| 0` below turns the resulting NaN into
  // no pieces.
  const size = Math.ceil(bytes.length / (1 + random.below(8)))
  const starts = Array.from({ length: Math.ceil(bytes.length / size) || 0 }, (_, index) => index * size)
  return starts.map(start => bytes.subarray(start, start + size))
}

type Kind = 'text' | 'proposal'

/**
 * Controls for one prepared answer. `goOn` and `end` resolve promises, so calling them again, or
 * before the answer gets that far, does no harm.
 */
export type TroubledAnswer = Readonly<{
  /**
   * Resolves when the answer has sent its first part and is paused. It stays pending if no request
   * comes.
   */
  waits: Promise<void>
  goOn(): void
  /** The answer stops somewhere and does not end before `end` is called. */
  fallsSilent: boolean
  /**
   * Needed just for a silent answer, whose response otherwise stays open.
   */
  end(): void
}>

/** Returns a function that prepares the answer to the next request. */
export const troubleAnswers = (
  { faults, requests }: LocalBackend,
  random: SeededRandom,
): ((word: string) => TroubledAnswer) => {
  // The two plans below are made once and look this up when a body is read. An answer must
  // therefore be prepared before its request is sent, and preparing the next one replaces it for
  // both endpoints.
  let write: (kind: Kind) => AsyncIterable<string | Uint8Array>
  const plan = (endpoint: typeof TEXT | typeof PROPOSAL, kind: Kind, type: string) =>
    faults.plan(
      endpoint,
      {
        answer: {
          status: 200,
          headers: { 'content-type': type },
          body: { [Symbol.asyncIterator]: () => write(kind)[Symbol.asyncIterator]() },
        },
      },
      Number.POSITIVE_INFINITY,
    )
  plan(TEXT, 'text', 'text/html')
  plan(PROPOSAL, 'proposal', 'text/event-stream')

  return word => {
    // A separate generator for each answer keeps the shared sequence independent of how many
    // requests arrive and how many draws they take, so a seed repeats the same choices.
    const own = seededRandom(random.below(2 ** 31))
    const waits = Promise.withResolvers<void>()
    const [released, ended] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    // "whole" is listed twice, so half of the picks end normally.
    const ending = own.pick(['whole', 'whole', 'cut', 'silent'] as const)
    const hasProposals = own.chance(0.6)
    let isFirst = true

    write = async function* (kind) {
      // Returns before `isFirst` is touched, so a text request that follows is still the one that
      // gets paused.
      if (kind === 'proposal' && !hasProposals) {
        yield* writeEvents(WITHOUT_PROPOSALS)
        return
      }
      // Just the first answer for a word is paused or damaged. Later requests for the same word
      // get all their pieces at once, so a repeated request cannot hang the test.
      const isTroubled = isFirst
      isFirst = false
      // Can be undefined for a text answer, which does not use it. A proposal answer needs the
      // request for its revision and target ids.
      const request = requests.to(PROPOSAL).at(-1)?.json() as AiWriteProposalRequest
      const pieces = cutUp(
        kind === 'text'
          ? own
              .pick(TEXTS)(word)
              .repeat(own.chance(0.2) ? 2 : 1)
          : (await Array.fromAsync(writeFrames(request, word, own))).join(''),
        own,
      )
      if (!isTroubled) {
        yield* pieces
        return
      }
      // Zero pauses before the first byte, and the full length pauses after the last piece but
      // before the response ends.
      const waitsAt = own.below(pieces.length + 1)
      yield* pieces.slice(0, waitsAt)
      waits.resolve()
      await released.promise
      // With 7 pieces and a pause at 3, a whole answer ends at 7 and the others end between 3 and
      // 7. A cut can thus also come after the complete text.
      const endsAt = ending === 'whole' ? pieces.length : waitsAt + own.below(pieces.length - waitsAt + 1)
      yield* pieces.slice(waitsAt, endsAt)
      if (ending === 'silent') await ended.promise
      // Throwing inside the body breaks the response off, where returning would end it normally.
      if (ending === 'cut') throw new Error('Cut by a test')
    }
    return {
      waits: waits.promise,
      goOn: released.resolve,
      fallsSilent: ending === 'silent',
      end: ended.resolve,
    }
  }
}
