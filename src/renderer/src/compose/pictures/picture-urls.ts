// The addresses under which the editor shows pictures from bytes in memory. Each holds its bytes until it is revoked.

import type { ComposerContext } from '../composer-context.ts'

export const createPictureUrls = ({ state }: ComposerContext) => {
  const urls: string[] = []
  return {
    createPictureUrl(bytes: Blob): string | null {
      if (state.composerUnmounted) return null
      const url = URL.createObjectURL(bytes)
      urls.push(url)
      return url
    },
    revokePictureUrls(): void {
      for (const url of urls.splice(0)) URL.revokeObjectURL(url)
    },
  }
}
