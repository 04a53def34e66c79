// Selects a picture of the body at a click, and changes its size or removes it, each as one step of undo.

import { useEventListener } from '@vueuse/core'
import { shallowRef } from 'vue'
import { startCapturedPointerDrag } from '#renderer/components/pointer-drag.ts'
import { parseEvent, stringifyParsed } from '#renderer/core/keymap/combo.ts'
import { normaliseCid } from '#shared/mail/attachment-url.ts'
import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBodyInput } from '../editor/body-input.ts'
import type { createCaretPlacement } from '../editor/caret-placement.ts'
import {
  BROKEN_BOX_CLASS,
  CID_ATTRIBUTE,
  PENDING_ID_ATTRIBUTE,
  SELECTION_STAMP_ATTRIBUTE,
  UPLOADING_CLASS,
} from './image-marks.ts'
import {
  clampImageResizeWidth,
  type ImageSizePreset,
  presetImageWidth,
  readTextWidth,
} from './image-sizes.ts'
import { findCitingImages, findPendingImages } from './inline-images.ts'

/** The place of the selected picture in pixels, from the corner of all that the body's scroll container holds. */
export type ImageFrame = Readonly<{ top: number; left: number; width: number; height: number }>

export type ImageCorner = 'nw' | 'ne' | 'sw' | 'se'

const SIZE_ATTRIBUTES = ['style', 'width', 'height'] as const
/** The values of `SIZE_ATTRIBUTES`, in that order. */
type Sizing = readonly (string | null)[]

const LEAVING_KEYS = new Set([
  ...['Enter', 'Tab', 'Home', 'End', 'PageUp', 'PageDown'],
  ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'],
])

const CLIPBOARD_COMMANDS: Readonly<Record<string, string>> = { 'mod+c': 'copy', 'mod+x': 'cut' }

export const createImageSelection = (
  composer: ComposerContext<typeof createCaretPlacement | typeof createBodyInput>,
) => {
  const { state, editor, bodyArea, actions } = composer
  const selectedImage = shallowRef<HTMLImageElement | null>(null)
  const imageFrame = shallowRef<ImageFrame | null>(null)

  const isSelectable = (target: EventTarget | null | undefined): target is HTMLImageElement =>
    target instanceof HTMLImageElement &&
    editor.value?.contains(target) === true &&
    !state.isSending &&
    !target.classList.contains(UPLOADING_CLASS) &&
    !target.closest(`.${BROKEN_BOX_CLASS}`) &&
    !isInsideAiWriteAnchor(target)

  const selectImage = (image: HTMLImageElement | null): void => {
    selectedImage.value = image
    imageFrame.value = image && bodyArea.value && frameImage(image, bodyArea.value)
  }

  /** Finds the element that has replaced a picture, which editing commands and undo do. */
  const findSuccessor = (image: HTMLImageElement): HTMLImageElement | null => {
    const copies = [
      ...findCitingImages(editor.value, normaliseCid(image.getAttribute(CID_ATTRIBUTE))),
      ...findPendingImages(editor.value, image.getAttribute(PENDING_ID_ATTRIBUTE)),
    ]
    return copies.find(isSelectable) ?? null
  }

  /** Updates the selection and its frame after a possible change of the picture. */
  const followSelectedImage = (): void => {
    const image = selectedImage.value
    if (image) selectImage(isSelectable(image) ? image : findSuccessor(image))
  }

  /** Runs an editing command on the element alone. False when the browser refuses it. */
  const editElement = (element: Element, command: string, value?: string): boolean => {
    const selection = getSelection()
    const range = document.createRange()
    range.selectNode(element)
    selection?.removeAllRanges()
    selection?.addRange(range)
    const isDone = document.execCommand(command, false, value)
    // The user goes on writing behind the element.
    selection?.collapseToEnd()
    return isDone
  }

  /** Sets the width in one step of undo. Undo returns to `before`, for a picture that shows the new size already. */
  const commitWidth = (image: HTMLImageElement, width: number, before?: Sizing): void => {
    const body = editor.value
    if (!body || (!before && readStyleWidth(image) === toWholePixels(width))) return
    const sizing = before ?? readSizing(image)
    const stamp = `img-sel-${crypto.randomUUID()}`
    const replaced = findOwnWrapper(image, body)
    image.setAttribute(SELECTION_STAMP_ATTRIBUTE, stamp)
    applyWidth(image, width)
    const html = replaced.outerHTML
    image.removeAttribute(SELECTION_STAMP_ATTRIBUTE)
    writeSizing(image, sizing)

    const isDone = editElement(replaced, 'insertHTML', html)
    const inserted = body.querySelector<HTMLImageElement>(`img[${SELECTION_STAMP_ATTRIBUTE}="${stamp}"]`)
    inserted?.removeAttribute(SELECTION_STAMP_ATTRIBUTE)
    if (!isDone || !inserted) {
      applyWidth(image, width)
      actions.onBodyInput()
    }
    selectImage(inserted ?? image)
    followSelectedImage()
  }

  const removeSelectedImage = (): boolean => {
    const image = selectedImage.value
    if (!image) return false
    selectImage(null)
    if (!editElement(image, 'delete') && image.isConnected) {
      image.remove()
      actions.onBodyInput()
    }
    return true
  }

  useEventListener(editor, 'input', event => {
    if (event instanceof InputEvent && event.inputType.startsWith('history')) deselectRestoredImage()
  })
  // An input method writes without keys, and the click on the picture may have left the caret in another field.
  useEventListener(editor, 'compositionstart', () => {
    selectImage(null)
    actions.ensureSelectionAnchoredInEditor()
  })

  return {
    selectedImage,
    /** The frame around the selected picture. Null while none is selected. */
    imageFrame,
    followSelectedImage,
    removeSelectedImage,
    deselectImage: (): void => selectImage(null),

    /** Selects a clicked picture, and returns whether it was one. A click on anything else ends the selection. */
    selectClickedImage(target: EventTarget | null): boolean {
      const image = isSelectable(target) ? target : null
      selectImage(image)
      return image !== null
    },

    /** Offers a key to the selected picture. Returns whether it was used. */
    offerKeyToImage(event: KeyboardEvent): boolean {
      const { key } = event
      if (key === 'Backspace' || key === 'Delete') return removeSelectedImage()
      // The picture is not selected in the text, so the browser itself would not copy it.
      const command = CLIPBOARD_COMMANDS[stringifyParsed(parseEvent(event))]
      const image = selectedImage.value
      if (command && image) {
        // After a cut, another copy of the same picture would otherwise become the selected one.
        if (command === 'cut') selectImage(null)
        return editElement(image, command)
      }
      if (key.length === 1 || LEAVING_KEYS.has(key)) selectImage(null)
      return false
    },

    applyImageSizePreset(preset: ImageSizePreset): void {
      const image = selectedImage.value
      if (!image || !editor.value || state.isSending) return
      const width = presetImageWidth(preset, image.naturalWidth, readTextWidth(editor.value))
      if (width !== null) commitWidth(image, width)
    },

    startImageResize(press: PointerEvent, corner: ImageCorner): void {
      const image = selectedImage.value
      const startWidth = image?.getBoundingClientRect().width ?? 0
      if (!image || !editor.value || state.isSending || startWidth <= 0) return
      const textWidth = readTextWidth(editor.value)
      const maxWidth = image.naturalWidth || Math.max(textWidth, startWidth)
      const sizing = readSizing(image)
      const direction = corner === 'ne' || corner === 'se' ? 1 : -1
      let isResized = false
      startCapturedPointerDrag(
        press,
        ({ clientX }) => {
          const wanted = startWidth + (clientX - press.clientX) * direction
          const width = clampImageResizeWidth(wanted, maxWidth, textWidth)
          if (!isResized && width === Math.round(startWidth)) return
          isResized = true
          applyWidth(image, width)
          followSelectedImage()
        },
        () => {
          if (isResized && selectedImage.value === image)
            commitWidth(image, image.getBoundingClientRect().width, sizing)
        },
      )
    },
  }
}

/**
 * Moves the caret behind a picture that an undo restores. The browser selects it, and the next letter would replace it.
 */
const deselectRestoredImage = (): void => {
  const selection = getSelection()
  if (!selection?.rangeCount) return
  const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0)
  if (startContainer !== endContainer || endOffset !== startOffset + 1) return
  const selected = startContainer.childNodes[startOffset]
  const hasImage = selected instanceof Element && (selected.matches('img') || selected.querySelector('img'))
  if (hasImage && !selected.textContent) selection.collapseToEnd()
}

/** Measures a picture. Null for one that is not drawn. */
const frameImage = (image: HTMLImageElement, area: HTMLElement): ImageFrame | null => {
  const { top, left, width, height } = image.getBoundingClientRect()
  if (width <= 0 || height <= 0) return null
  const corner = area.getBoundingClientRect()
  return {
    top: top - corner.top - area.clientTop + area.scrollTop,
    // Includes a scrollbar on the left, where it stands in languages that run from the right.
    left: left - corner.left - area.clientLeft + area.scrollLeft,
    width,
    height,
  }
}

/**
 * The picture with the link or the emphasis around it that holds nothing else. The browser would drop these with the
 * picture.
 */
const findOwnWrapper = (image: HTMLImageElement, body: HTMLElement): Element => {
  let wrapper: Element = image
  while (wrapper.parentElement && wrapper.parentElement !== body) {
    const { parentElement: parent } = wrapper
    if (parent.childNodes.length > 1 || !getComputedStyle(parent).display.startsWith('inline')) break
    wrapper = parent
  }
  return wrapper
}

/** Sets the width. The height follows. */
const applyWidth = (image: HTMLImageElement, width: number): void => {
  image.style.width = `${toWholePixels(width)}px`
  image.style.height = 'auto'
  image.removeAttribute('width')
  image.removeAttribute('height')
}

const readSizing = (image: HTMLImageElement): Sizing => SIZE_ATTRIBUTES.map(name => image.getAttribute(name))

const writeSizing = (image: HTMLImageElement, sizing: Sizing): void => {
  for (const [index, name] of SIZE_ATTRIBUTES.entries()) {
    const value = sizing[index]
    if (typeof value === 'string') image.setAttribute(name, value)
    else image.removeAttribute(name)
  }
}

const toWholePixels = (width: number): number => Math.max(1, Math.round(width))

const readStyleWidth = ({ style }: HTMLImageElement): number | null => {
  const width = style.width.endsWith('px') ? Math.round(Number.parseFloat(style.width)) : 0
  return width > 0 ? width : null
}
