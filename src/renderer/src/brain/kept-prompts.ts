import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'

/** What the user has begun to write to the assistant. The page with the field closes when they look something up. */
export const useKeptPrompts = defineStore('keptBrainPrompts', () => {
  const { fence, onSignOut } = useUserScope()
  /** By what they are about. */
  const texts = new Map<string, string>()
  onSignOut(() => texts.clear())
  return { fence, texts }
})
