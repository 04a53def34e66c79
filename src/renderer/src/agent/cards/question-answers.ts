// Reads the questions of a call, and holds the user's answers before and after they are sent.

import { isRecord, parseJson, textOf } from '#shared/outside-values.ts'
import { recordOf, wireList } from '#shared/read-fields.ts'
import type { AgentQuestionAnswers } from '#shared/types/agent-prompt.ts'
import type { WebToolCall } from '../session/types.ts'
import { argumentText, parseArgs } from '../steps/tool-call.ts'

/** One question of the agent. All texts may be empty. */
export type AskedQuestion = Readonly<{
  header: string
  question: string
  options: readonly Readonly<{ label: string; description: string }>[]
  /** Several options may be chosen. */
  multiple: boolean
}>

/** An answer that the user has not sent yet. */
export type DraftAnswer = Readonly<{
  /** The indexes of the chosen options. */
  chosen: readonly number[]
  /** The answer in the user's own words. Kept when the user chooses an option instead. */
  own: string
  usesOwn: boolean
}>

/**
 * The answers to the questions of one call, and the index of the question on screen. After the last question, all answers
 * show.
 */
export type QuestionDraft = Readonly<{ step: number; answers: readonly DraftAnswer[] }>

const NO_ANSWER: DraftAnswer = { chosen: [], own: '', usesOwn: false }
/** Matches a question and its answer. The question can itself end with a quotation. */
const QUOTED_PAIR = /"[^"]+"+="((?:\\.|[^"\\])*)"/gs

export const readQuestions = (toolCall: WebToolCall): readonly AskedQuestion[] =>
  wireList(parseArgs(toolCall).questions).map(entry => {
    const { header, question, options, multiple } = recordOf(entry)
    return {
      header: textOf(header),
      question: textOf(question),
      options: wireList(options).flatMap(option => {
        // Some models send only the text of an option.
        const { label = option, description } = recordOf(option)
        return textOf(label) ? [{ label: textOf(label), description: textOf(description) }] : []
      }),
      multiple: multiple === true,
    }
  })

// --- While the user answers

export const beginDraft = (questions: readonly AskedQuestion[]): QuestionDraft => ({
  step: 0,
  answers: questions.map(() => NO_ANSWER),
})

export const changeAnswer = (draft: QuestionDraft, index: number, change: Partial<DraftAnswer>) => ({
  ...draft,
  answers: draft.answers.with(index, { ...(draft.answers[index] ?? NO_ANSWER), ...change }),
})

export const answerOf = ({ options }: AskedQuestion, answer = NO_ANSWER): readonly string[] => {
  const labels = options.filter((_, place) => answer.chosen.includes(place)).map(({ label }) => label)
  const own = answer.usesOwn && answer.own.trim()
  return own ? [...labels, own] : labels
}

// --- What the agent has received

/** Returns an empty list for a question without an answer. */
export const readStoredAnswers = (content: string): AgentQuestionAnswers => {
  const report = parseJson(content)
  if (isRecord(report) && Array.isArray(report.answers))
    return report.answers.map(entry => wireList(entry).map(argumentText))
  return [...content.matchAll(QUOTED_PAIR)].map(([, value = '']) => [value.replaceAll('\\"', '"')])
}
