// The questions of one call, the user's answers while they are given, and those that the agent has received.

import { isRecord, parseJson, textOf } from '#shared/outside-values.ts'
import { recordOf, wireList } from '#shared/read-fields.ts'
import type { AgentQuestionAnswers } from '#shared/types/agent-prompt.ts'
import type { WebToolCall } from '../session/types.ts'
import { argumentText, parseArgs } from '../steps/tool-call.ts'

/** Texts may be empty. */
export type AskedQuestion = Readonly<{
  /** A short title. */
  header: string
  question: string
  options: readonly Readonly<{ label: string; description: string }>[]
  /** Several options may be chosen. */
  multiple: boolean
}>

/** An answer that the user has not sent yet. */
export type DraftAnswer = Readonly<{
  /** The places of the chosen options. */
  chosen: readonly number[]
  /** In the user's own words. They stay when an option is chosen in their place. */
  own: string
  usesOwn: boolean
}>

/** The answers to the questions of one call, and which question shows. Behind the last one all answers do. */
export type QuestionDraft = Readonly<{ step: number; answers: readonly DraftAnswer[] }>

const NO_ANSWER: DraftAnswer = { chosen: [], own: '', usesOwn: false }
/** A question can itself end with a quotation. */
const QUOTED_PAIR = /"[^"]+"+="((?:\\.|[^"\\])*)"/gs

export const readQuestions = (toolCall: WebToolCall): readonly AskedQuestion[] =>
  wireList(parseArgs(toolCall).questions).map(entry => {
    const { header, question, options, multiple } = recordOf(entry)
    return {
      header: textOf(header),
      question: textOf(question),
      options: wireList(options).flatMap(option => {
        // Some models write the bare text of a choice.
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

/** Empty for a question without an answer. */
export const readStoredAnswers = (content: string): AgentQuestionAnswers => {
  const report = parseJson(content)
  if (isRecord(report) && Array.isArray(report.answers))
    return report.answers.map(entry => wireList(entry).map(argumentText))
  return [...content.matchAll(QUOTED_PAIR)].map(([, value = '']) => [value.replaceAll('\\"', '"')])
}
