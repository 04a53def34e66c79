import { defineStore } from 'pinia'
import { markRaw } from 'vue'
import { askBeforeQuit } from '#renderer/core/quit-question.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

export type SentPrompt = Readonly<{
  answer: Promise<void>
  /** Says a failure to the user. */
  explain: (error: unknown) => string
}>

/** What the user has begun to write to the assistant. The page with the field closes when they look something up. */
export const useKeptPrompts = defineStore('keptBrainPrompts', () => {
  const { fence, onSignOut } = useUserScope()
  /** By what they are about. */
  const texts = new Map<string, string>()
  /** Those that the assistant has not answered yet. Raw, as they are told apart by their identity. */
  const requests = markRaw(new Map<string, SentPrompt>())
  /** Of each field on show, whether it holds words that are not on their way. */
  const fields = new Set<() => boolean>()
  const isUnsent = (subject: string): boolean => !requests.has(subject)
  askBeforeQuit(() => [...fields].some(holdsWords => holdsWords()) || [...texts.keys()].some(isUnsent))
  onSignOut(() => {
    texts.clear()
    requests.clear()
  })
  return { fence, texts, requests, fields }
})
