// The writing assistant without a model. The words of the user's prompt choose one of a few scripts.

import { setTimeout as pause } from 'node:timers/promises'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { textOfHtml } from '../../html-text.ts'
import type { UserStore } from '../../store/user-store.ts'
import { scriptedText } from '../scripted-text.ts'
import type { SuggestionRequest, WritingRequest } from './writing-request.ts'

type Script = (request: WritingRequest, writer: string) => string

const WORD_MS = 30

/** Yields the text word by word. A person who watches gets it no faster than one can read. */
export async function* writeByScript(request: WritingRequest, store: UserStore, signal: AbortSignal) {
  const script = SCRIPTS.find(([words]) => words.test(request.user_prompt))?.[1] ?? write
  for (const word of script(request, store.user.name).match(/<!--.*?-->\s*|<[^>]+>|\s*[^\s<]+|\s+/gs) ?? []) {
    yield word
    if (store.sample?.isLifelike) await pause(WORD_MS, undefined, { signal })
  }
}

export const suggestByScript = ({ email }: SuggestionRequest): readonly string[] =>
  (email.text_body.includes('?')
    ? ['Say yes and thank them', 'Decline politely', 'Ask for more time']
    : ['Thank them', 'Ask me back']
  ).map(scriptedText)

const paragraph = (text: string): string => `<p>${escapeHtml(text)}</p>`

const REPLIES: readonly (readonly [words: RegExp, reply: string])[] = [
  [
    /\b(yes|accept|agree)\b/i,
    'Thank you for asking. Yes, that suits me well – I’ll take care of it this week.',
  ],
  [/\b(no|decline|refuse)\b/i, 'Thank you for asking. Unfortunately I can’t take this on at the moment.'],
  [/\btime\b/i, 'Thank you for your message. I need a few more days, and will get back to you on Monday.'],
]
const OTHER_REPLY = 'Thank you for your message. I have read it, and will come back to you by Friday.'

const write: Script = (request, writer) => {
  if (request.user_selection_text.trim()) return rewrite(request, writer)
  if (request.text_before_cursor.trim()) return paragraph(fittingSentence())
  return writeReply(request, writer)
}

export const fittingSentence = (): string => scriptedText('A sentence that would fit here.')

export const writeReply: Script = (request, writer) => {
  const [, reply = OTHER_REPLY] = REPLIES.find(([words]) => words.test(request.user_prompt)) ?? []
  return `${paragraph(scriptedText('Hello,'))}${paragraph(reply)}<p>Best wishes 🙂<br>${escapeHtml(writer)}</p>`
}

/** Returns the selected text as it is, or only its first sentence when it should be shorter. */
const rewrite: Script = ({ user_selection_text, user_prompt }) => {
  const text = textOfHtml(user_selection_text).replaceAll(scriptedText(''), '')
  const kept = /\bshort/i.test(user_prompt) ? firstSentenceOf(text) : text
  const lines = scriptedText(kept).split('\n')
  return lines
    .filter(line => line.trim())
    .map(paragraph)
    .join('')
}

export const firstSentenceOf = (text: string): string => /^.*?[.!?](?=\s|$)/s.exec(text)?.[0] ?? text

const askBack = (question: string): string => `<clarify>${escapeHtml(scriptedText(question))}</clarify>`

const describeTools = (phase: string, tools: readonly string[]): string =>
  `<!--AI_WRITE_TOOL_STATUS ${JSON.stringify({ phase, tools })}-->\n`

const changeSubject: Script = ({ user_prompt }) =>
  `<subject>${escapeHtml(findSubject(user_prompt))}</subject><!-- SUBJECT_UPDATED -->`

export const findSubject = (prompt: string): string =>
  scriptedText(findQuoted(prompt) ?? 'Our plans for Friday')

/** Adds the named person to the copy recipients and keeps all others. */
const addRecipient: Script = ({ user_prompt, to, cc, bcc }) => {
  const person = findPerson(user_prompt)
  if (!person) return askBack('Who shall get a copy?')
  const fields = Object.entries({ to, cc: [...cc, person], bcc })
  const elements = fields.map(([name, people]) => `<${name}>${escapeHtml(people.join(', '))}</${name}>`)
  return `${elements.join('')}<!-- RECIPIENTS_UPDATED -->`
}

export const findPerson = (prompt: string): string | undefined =>
  findQuoted(prompt) ?? /[^\s<>"]+@[^\s<>"]*\w/.exec(prompt)?.[0]

const findQuoted = (text: string): string | undefined => /["“„«]([^"“”»]+)["“”»]/.exec(text)?.[1]

const SCRIPTS: readonly (readonly [words: RegExp, script: Script])[] = [
  [/\bask me\b/i, () => askBack('Which day suits you best?')],
  [/\bsubject\b/i, changeSubject],
  [/\b(cc|copy|recipients?)\b/i, addRecipient],
  [
    /\b(look up|calendar|contacts?)\b/i,
    (request, writer) =>
      describeTools('running', ['calendar_availability', 'search_contacts']) +
      describeTools('done', []) +
      write(request, writer),
  ],
]
