// Shows the pictures of signatures and templates, which lie on the backend. A page cannot load them without the
// session, so the main process reads them and the page shows their bytes.

import { type Ref, ref, shallowReadonly, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { parseCanonicalTemplate } from '#renderer/core/html/canonical-parse.ts'
import { FILE_URL_ATTRIBUTE } from './pictures/image-marks.ts'
import { hydrateTemplateImages } from './templates/template-html.ts'

const loadPicture = async (storageUrl: string, filename: string) => {
  const answer = await callMain(main =>
    main.mail?.fetchAttachmentBytesFromStorageUrl({ storageUrl, filename }),
  )
  return answer.success ? new Uint8Array(answer.data.bytes) : null
}

/**
 * The given HTML, first without its pictures and then with them. They are released with the component, and when the
 * HTML changes. In the HTML of an editor, `toStoredHtml` puts the backend's addresses back.
 */
export const useStoredPictures = (getHtml: () => string): Readonly<Ref<string>> => {
  const shownHtml = shallowRef('')
  const retries = ref(0)
  let lacksPicture = false
  const load: typeof loadPicture = async (storageUrl, filename) => {
    const bytes = await loadPicture(storageUrl, filename)
    lacksPicture ||= !bytes
    return bytes
  }
  whenServersAnswerAgain(() => {
    if (lacksPicture) retries.value++
  })
  watch(
    [getHtml, retries],
    async ([html], [before], onCleanup) => {
      if (html !== before) shownHtml.value = html
      lacksPicture = false
      let isWanted = true
      let blobUrls: readonly string[] = []
      const release = () => {
        isWanted = false
        blobUrls.forEach(URL.revokeObjectURL)
      }
      onCleanup(release)
      const hydrated = await hydrateTemplateImages(html, load)
      blobUrls = hydrated.blobUrls
      if (!isWanted) release()
      else if (blobUrls.length > 0) shownHtml.value = hydrated.html
    },
    { immediate: true },
  )
  return shallowReadonly(shownHtml)
}

/** Loads the pictures into an editor, whose HTML is `content`. */
export const showStoredPictures = (content: Ref<string>): void => {
  const { value: storedHtml } = content
  watch(
    useStoredPictures(() => storedHtml),
    html => {
      content.value = mergeLoadedPictures(html, content.value)
    },
  )
}

/** Adds the loaded pictures to the editor's HTML, with what has been typed meanwhile. */
const mergeLoadedPictures = (loadedHtml: string, typedHtml: string): string => {
  const loaded = new Map(
    [...parseCanonicalTemplate(loadedHtml, document).content.querySelectorAll('img')].map(image => [
      image.getAttribute(FILE_URL_ATTRIBUTE),
      image.getAttribute('src'),
    ]),
  )
  const typed = parseCanonicalTemplate(typedHtml, document)
  for (const image of typed.content.querySelectorAll(`img[${FILE_URL_ATTRIBUTE}]`)) {
    const source = loaded.get(image.getAttribute(FILE_URL_ATTRIBUTE))
    if (source) image.setAttribute('src', source)
  }
  return typed.innerHTML
}

/**
 * Exchanges only the pictures, so that the caret stays. False when the HTML differs from what the editor shows in more
 * than those.
 */
export const showPictureSources = (editor: Element, html: string): boolean => {
  const template = parseCanonicalTemplate(html, document)
  const shown = editor.querySelectorAll('img')
  const sources = [...template.content.querySelectorAll('img')].map((image, index) => {
    const source = image.getAttribute('src') ?? ''
    image.setAttribute('src', shown[index]?.getAttribute('src') ?? '')
    return source
  })
  if (template.innerHTML !== editor.innerHTML) return false
  for (const [index, source] of sources.entries()) shown[index]?.setAttribute('src', source)
  return true
}
