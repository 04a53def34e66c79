import { defineStore } from 'pinia'
import { markRaw } from 'vue'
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
  onSignOut(() => {
    texts.clear()
    requests.clear()
  })
  return { fence, texts, requests }
})
