// Remembers the messages for which the user has allowed remote pictures. A quote of such a message shows them too.

import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'

type Message = Readonly<{ accountId: string; id: string }>

export const messageKeyOf = ({ accountId, id }: Message): string => `${accountId}\n${id}`

export const useAllowedPictures = defineStore('allowedPictures', () => {
  const state = useUserScope().state<{ keys: ReadonlySet<string> }>(() => ({ keys: new Set() }))
  return {
    allow(messageKey: string): void {
      state.keys = new Set([...state.keys, messageKey])
    },
    isAllowed: (message: Message): boolean => state.keys.has(messageKeyOf(message)),
  }
})
