// Builds the requests to the judging service, which finds the messages that somebody means. The service gets the
// sender, the subject and the preview of each message.

import { askBackend, type BackendAccess } from '#main/session/backend-request.ts'
import { extractJsonBody } from '#main/session/json-answer.ts'
import { textOf } from '#shared/outside-values.ts'
import { cutText } from '#shared/text/cut.ts'
import type { SearchIntent, SearchRelevance } from '#shared/types/semantic-search.ts'

/**
 * The sweep of the newest mail sends this model too.
 */
export const ZARA_MODEL = 'zara-latest'
const ENDPOINT = '/api/inbox-brain/zara'

/**
 * These limits bound the size of a request, which can hold dozens of messages.
 */
const QUERY_CHARS = 240
const ZARA_SUBJECT_CHARS = 160
const ZARA_FROM_CHARS = 120
const ZARA_PREVIEW_CHARS = 240

/**
 * The keys are the words that the service may choose, and the texts explain them to it. The answer
 * is checked against the list of intents, so a key must be one of these words to be understood.
 */
const INTENTS: Readonly<Record<SearchIntent, string>> = {
  person: 'a specific person, or mail from/to them',
  organization: 'a company, product or brand',
  document: 'a file, attachment, invoice, receipt or document',
  event: 'a meeting, calendar event, trip, date or time range',
  action: 'something the user must do: reply, review, pay, confirm, sign',
  topic: 'a subject, concept or theme',
  literal: 'an exact literal string: id, code, number, quoted phrase',
}
/**
 * Used for a search and for a sweep, so a change of these texts affects both.
 */
const RELEVANCE: Readonly<Record<SearchRelevance, string>> = {
  exact: 'clearly the message the user is looking for',
  related: 'same topic or thread — a weaker but plausible match',
  unrelated: 'only shares a word or two; not what the user means',
}
/**
 * The same three words as for a search, but measured against the condition of a rule. Here
 * `related` also counts as a match.
 */
const RULE_MATCH: Readonly<Record<SearchRelevance, string>> = {
  exact: 'clearly an email the user describes with the condition',
  related: 'the same sender/service and kind — a weaker but plausible example',
  unrelated: 'a different sender, service or kind of mail; not what the condition describes',
}

export type JudgedEmail = Readonly<{ subject: string; from: string | null; snippet: string }>
/**
 * `ref` is the position in the list, not the id of the message. The ids stay here and are joined
 * to the answers again by position.
 */
type CompactEmail = Readonly<{ ref: number; subject: string; from: string; preview: string }>
type TextLengths = Readonly<{ subject: number; from: number; preview: number }>
type Question = Readonly<{ type: 'choice'; instructions: string; criteria: Readonly<Record<string, string>> }>

/**
 * Each key in `questions` is the key under which its answer is looked up later, such as `rel_0` or
 * `match_0`. The instructions point to `state.emails` by index, so both must be built from the
 * same list in the same order.
 */
export type JudgeRequest = Readonly<{
  model: string
  state: Readonly<{ query: string; emails: readonly CompactEmail[]; context?: string }>
  questions: Readonly<Record<string, Question>>
}>

/**
 * Resolves to the unread body of the answer, which the parsers check. It may reject, and the judge
 * turns that into a result.
 */
export type FetchAnswers = (request: JudgeRequest) => Promise<unknown>

const CANDIDATE_LENGTHS: TextLengths = {
  subject: ZARA_SUBJECT_CHARS,
  from: ZARA_FROM_CHARS,
  preview: ZARA_PREVIEW_CHARS,
}

/**
 * One request asks for the intent of the query once and for the relevance of each message. The
 * caller limits the number of candidates, because nothing is cut here.
 */
export const buildJudgeRequest = (query: string, candidates: readonly JudgedEmail[]): JudgeRequest => ({
  model: ZARA_MODEL,
  state: { query: compactQuery(query), emails: compactEmails(candidates, CANDIDATE_LENGTHS) },
  questions: {
    intent: {
      type: 'choice',
      instructions:
        'What kind of thing is `query` asking the user to find? Use `literal` for an exact string such as an id, code, tracking number or quoted phrase.',
      criteria: INTENTS,
    },
    ...relevanceQuestions(candidates),
  },
})

/** `context` is what else the author of the rule has written. */
export const buildRuleMatchRequest = (
  condition: string,
  candidates: readonly JudgedEmail[],
  context = '',
): JudgeRequest => ({
  model: ZARA_MODEL,
  state: {
    query: condition.trim(),
    emails: compactEmails(candidates, CANDIDATE_LENGTHS),
    ...(context.trim() && { context: context.trim() }),
  },
  questions: askOfEach(candidates, 'match', RULE_MATCH, place => {
    // The index ties the question to one entry of `state.emails`, and the same number ends the key
    // of the question.
    const question = `Is the message in \`emails[${place}]\` an email the user is describing with \`query\`?`
    return `${question} A condition may name a sender or service, a kind of mail, and a purpose. The message must satisfy ALL of them: a message from a different sender or service, or of a different kind, is NOT a match even when it is otherwise similar. Judge by meaning, not by shared words.`
  }),
})

export const relevanceQuestions = (emails: readonly JudgedEmail[]): JudgeRequest['questions'] =>
  askOfEach(
    emails,
    'rel',
    RELEVANCE,
    place =>
      `Is the message in \`emails[${place}]\` something the user would want when searching \`query\`? Judge by meaning, not by shared words.`,
  )

/**
 * Blanks are removed before the cut, so they do not use up the limit. The condition of a rule does
 * not pass through here and is sent at its full length.
 */
export const compactQuery = (query: string): string => cutText(query.trim(), QUERY_CHARS)

/**
 * The lengths are a parameter because a sweep sends shorter texts than a search. A missing sender
 * becomes an empty text, so each entry has the same fields.
 */
export const compactEmails = (
  emails: readonly JudgedEmail[],
  lengths: TextLengths,
): readonly CompactEmail[] =>
  emails.map(({ subject, from, snippet }, ref) => ({
    ref,
    subject: cutText(textOf(subject).trim(), lengths.subject),
    from: cutText(textOf(from).trim(), lengths.from),
    preview: cutText(textOf(snippet).trim(), lengths.preview),
  }))

/**
 * Makes one question for each message, with keys counted from 0: two messages and the name `rel`
 * give `rel_0` and `rel_1`. The parsers look up exactly these keys, so a change of the pattern
 * must be made there too. An empty list gives no questions.
 */
const askOfEach = (
  emails: readonly JudgedEmail[],
  name: 'rel' | 'match',
  criteria: Question['criteria'],
  instruct: (place: number) => string,
): JudgeRequest['questions'] =>
  Object.fromEntries(
    emails.map((_, place) => [
      `${name}_${place}`,
      { type: 'choice', instructions: instruct(place), criteria },
    ]),
  )

/**
 * Sends the request once, because nobody should wait for a retry while searching. An answer that is not a record counts
 * as empty.
 */
export const postJudgeRequest = async (
  access: BackendAccess,
  request: JudgeRequest,
  timeoutMs: number,
): Promise<unknown> => {
  // The time limit comes from the caller, in milliseconds.
  const client = await askBackend(access, ENDPOINT, request, { timeout: timeoutMs })
  // A failed status becomes an exception, so that its body is never read as an answer. A status of
  // 0 is shown as "unknown".
  if (!client.ok) throw new Error(`Zara pass-through HTTP ${client.status || 'unknown'}`)
  return extractJsonBody(client)
}
