import { getAttribute, selectAll } from '#renderer/core/html/dom-access.ts'

/**
 * Replaces pictures of emoji by the characters. Chat programs draw an emoji as a picture, some of them as a piece of a
 * sheet that the recipient does not get.
 */
export const replaceEmojiPictures = (content: HTMLElement): void => {
  for (const image of selectAll(content, 'img[alt]')) {
    const name = getAttribute(image, 'alt') ?? ''
    if (name && !name.replace(/\p{RGI_Emoji}/gv, '')) image.replaceWith(name)
  }
}
