// Creates the addresses under which the editor shows pictures from bytes in memory. Each holds its bytes until it is
// revoked.

import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { ComposerContext } from '../composer-context.ts'

/**
 * Keeps the addresses of the last composer. A picture that was cut out before its upload had ended exists nowhere else,
 * and can still be pasted into the next message.
 */
const useUrlsOfLastComposer = defineStore('urlsOfLastComposer', () => {
  let kept: readonly string[] = []
  const keep = (urls: readonly string[]): void => {
    for (const url of kept) URL.revokeObjectURL(url)
    kept = urls
  }
  useUserScope().onSignOut(() => keep([]))
  return { keep }
})

export const createPictureUrls = ({ state }: ComposerContext) => {
  /** Addresses of files of this device. */
  const fileUrls: string[] = []
  /** Addresses of pictures that can be read from the backend again. */
  const storedUrls: string[] = []
  const lastComposer = useUrlsOfLastComposer()
  return {
    /** An address that is valid until the composer closes. Null when it has closed already. */
    createPictureUrl(bytes: Blob): string | null {
      if (state.composerUnmounted) return null
      const url = URL.createObjectURL(bytes)
      const urls = bytes instanceof File ? fileUrls : storedUrls
      urls.push(url)
      return url
    },
    releasePictureUrls(): void {
      for (const url of storedUrls.splice(0)) URL.revokeObjectURL(url)
      if (fileUrls.length > 0) lastComposer.keep(fileUrls.splice(0))
    },
  }
}
