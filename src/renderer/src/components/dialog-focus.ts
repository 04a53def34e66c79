import type { ObjectDirective } from 'vue'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import { acquireShortcutSuspension } from '#renderer/core/keymap/suspension.ts'
import { guardSecondClick } from './second-click.ts'

type DialogFocus = Readonly<{
  /** Selects the element inside the dialog that gets the focus first. */
  initialFocus?: string
  onEscape?: () => void
  /** Gets the focus when the dialog goes; otherwise the element that had it before. */
  returnFocus?: HTMLElement | null
  /** Whether the dialog is hidden for a while. It keeps what the user has typed. */
  isHidden?: boolean
  /** The dialog's content has shortcuts of its own, and its owner sees to those of the window. */
  keepsShortcuts?: boolean
}>

const MODAL = ':is([role="dialog"], [role="alertdialog"])[aria-modal="true"]'

/**
 * Dialogs that keep Tab inside: modal ones, and a card in a layer over the window that takes every click beside the
 * card.
 */
const KEEPS_TAB = `${MODAL}, [data-keyboard-shortcut-scope="modal"] > [role="dialog"]`

export const FOCUSABLE = [
  'a[href]',
  ':is(button, input, select, textarea):not(:disabled)',
  '[contenteditable]:not([contenteditable="false"])',
  '[tabindex]',
]
  .map(selector => `${selector}:not([tabindex="-1"])`)
  .join()

const endings = new WeakMap<HTMLElement, () => void>()

/** The open dialogs. The last one is on top. */
const openDialogs: HTMLElement[] = []

/**
 * A directive for the root element of a dialog: takes the focus, keeps Tab inside while the pointer reaches nothing
 * else, hands over Escape, and gives the focus back. The element carries its role, `aria-modal` and `tabindex="-1"`.
 */
export const vDialogFocus: ObjectDirective<HTMLElement, DialogFocus | undefined> = {
  mounted(dialog, { value = {} }) {
    if (!value.isHidden) endings.set(dialog, holdFocus(dialog, value))
  },
  updated(dialog, { value = {} }) {
    if (value.isHidden) release(dialog)
    else if (!endings.has(dialog)) endings.set(dialog, holdFocus(dialog, value))
  },
  unmounted: dialog => release(dialog),
}

const release = (dialog: HTMLElement): void => {
  endings.get(dialog)?.()
  endings.delete(dialog)
}

const holdFocus = (dialog: HTMLElement, options: DialogFocus): (() => void) => {
  const { initialFocus, onEscape, returnFocus, keepsShortcuts } = options
  const before = placeOf(document.activeElement)
  // Otherwise the same Escape would run the shortcut that closes what lies below the dialog.
  const endSuspension = onEscape && !keepsShortcuts && acquireShortcutSuspension()

  const onKeydown = (event: KeyboardEvent) => {
    if (event.defaultPrevented || belongsToInputMethod(event) || isOfInnerDialog(dialog, event.target)) return
    if (event.key === 'Escape' && onEscape) {
      event.preventDefault()
      event.stopPropagation()
      onEscape()
    }
    if (event.key === 'Tab' && dialog.matches(KEEPS_TAB)) keepTabInside(dialog, event)
  }
  dialog.addEventListener('keydown', onKeydown)
  const opening = new AbortController()
  /** Ignores an Enter that is still held: it has opened the dialog, and would press what has the focus now. */
  const ignoreHeldEnter = (event: KeyboardEvent): void => {
    if (!event.repeat) opening.abort()
    else if (event.key === 'Enter') {
      event.preventDefault()
      event.stopPropagation()
    }
  }
  dialog.addEventListener('keydown', ignoreHeldEnter, { capture: true, signal: opening.signal })
  /**
   * Handles an Escape that misses the dialog: a control that is removed or disabled loses the focus, and a frame hands
   * its keys to the window. Tab continues from the right place by itself.
   */
  const onStrayKeydown = (event: KeyboardEvent) => {
    const isStray = event.target === document.body || event.target === window
    if (isStray && event.key === 'Escape' && openDialogs.at(-1) === dialog) onKeydown(event)
  }
  window.addEventListener('keydown', onStrayKeydown)
  openDialogs.push(dialog)
  // Used by styles, because a hidden dialog stays in the page.
  dialog.toggleAttribute('data-open', true)
  // The scrim. Pressing it would take the focus out of the dialog, and Escape with it.
  const surroundings = dialog.matches(MODAL) ? dialog.parentElement : null
  let inside: Place | null = null
  let openedBehind: Place | null = null
  const keepPlace = ({ target }: FocusEvent) => {
    inside = placeOf(target)
  }
  dialog.addEventListener('focusout', keepPlace)
  /**
   * Takes the focus back from what opens behind the scrim, such as the message that a link begins. That would get the
   * letters meant for the dialog.
   */
  const takeFocusBack = () => {
    const focused = document.activeElement
    const isOnTop = openDialogs.at(-1) === dialog
    if (!isOnTop || !surroundings || !isCoveredBy(surroundings, focused)) return
    openedBehind = placeOf(focused)
    if (inside && canTakeFocus(inside.element)) goTo(inside)
    else dialog.focus()
  }
  // A dialog that inserts something into the text behind it does so right before it closes.
  const onFocusin = () => setTimeout(takeFocusBack)
  window.addEventListener('focusin', onFocusin)
  const keepFocus = (event: MouseEvent) => {
    if (event.target === surroundings) event.preventDefault()
  }
  // Runs before the owner's listener, which may close the dialog at once.
  surroundings?.addEventListener('mousedown', keepFocus, { capture: true })
  // A picture over the whole window is its own scrim.
  const scrim = [surroundings, dialog].find(layer => layer?.matches('.scrim'))
  const endGuard = scrim ? guardSecondClick(scrim) : undefined

  // Runs once everything that belongs to the dialog is in place.
  void Promise.resolve().then(() => {
    if (!dialog.isConnected) return
    const preferred = initialFocus ? dialog.querySelector<HTMLElement>(initialFocus) : null
    const first = preferred ?? focusableIn(dialog)[0] ?? dialog
    first.focus()
  })

  return () => {
    dialog.removeEventListener('keydown', onKeydown)
    opening.abort()
    window.removeEventListener('keydown', onStrayKeydown)
    dialog.removeEventListener('focusout', keepPlace)
    window.removeEventListener('focusin', onFocusin)
    openDialogs.splice(openDialogs.indexOf(dialog), 1)
    dialog.removeAttribute('data-open')
    surroundings?.removeEventListener('mousedown', keepFocus, { capture: true })
    endGuard?.()
    if (endSuspension) endSuspension()
    // The user may have been led elsewhere when the dialog was hidden.
    if (dialog.isConnected && hasFocusLeft(dialog)) return
    void Promise.resolve().then(() => {
      // A message that has opened meanwhile keeps the focus. Another dialog has to learn where the focus goes
      // afterwards.
      if (hasFocusLeft(dialog) && !openDialogs.some(other => other.contains(document.activeElement))) return
      if (openedBehind && canTakeFocus(openedBehind.element)) goTo(openedBehind)
      else if (returnFocus && returnFocus !== before?.element && canTakeFocus(returnFocus))
        returnFocus.focus()
      else if (before) goTo(before)
    })
  }
}

const hasFocusLeft = (dialog: HTMLElement): boolean =>
  document.activeElement !== document.body && !dialog.contains(document.activeElement)

type Place = Readonly<{ element: HTMLElement; selected: Range | null }>

const placeOf = (element: EventTarget | null): Place | null =>
  element instanceof HTMLElement ? { element, selected: selectionIn(element) } : null

const goTo = ({ element, selected }: Place): void => {
  if (!element.isConnected || element === document.activeElement) return
  // The element is still in its place, and often larger than the view, such as a long message.
  element.focus({ preventScroll: true })
  if (!selected) return
  getSelection()?.removeAllRanges()
  getSelection()?.addRange(selected)
}

/**
 * Returns the selection in an editor, whose caret would otherwise come back at its start. Fields keep theirs by
 * themselves.
 */
const selectionIn = (element: HTMLElement): Range | null => {
  const selection = getSelection()
  if (!element.isContentEditable || !selection?.rangeCount) return null
  const range = selection.getRangeAt(0)
  return element.contains(range.commonAncestorContainer) ? range.cloneRange() : null
}

const isOfInnerDialog = (dialog: HTMLElement, target: EventTarget | null): boolean => {
  const nearest = target instanceof Element ? target.closest(MODAL) : null
  return nearest !== null && nearest !== dialog && dialog.contains(nearest)
}

/** Whether an element lies behind the scrim, and not above it like a menu that the dialog has opened. */
const isCoveredBy = (scrim: Element, target: EventTarget | null): boolean => {
  if (!(target instanceof Element) || target === document.body || scrim.contains(target)) return false
  const { left, right, top, bottom } = target.getBoundingClientRect()
  // A long message reaches out of the window.
  const x = (Math.max(left, 0) + Math.min(right, innerWidth)) / 2
  const y = (Math.max(top, 0) + Math.min(bottom, innerHeight)) / 2
  const layers = document.elementsFromPoint(x, y)
  const depth = layers.indexOf(target)
  return layers.slice(0, depth < 0 ? undefined : depth).includes(scrim)
}

const keepTabInside = (dialog: HTMLElement, event: KeyboardEvent): void => {
  const focusable = focusableIn(dialog)
  const [from, to] = event.shiftKey ? [focusable[0], focusable.at(-1)] : [focusable.at(-1), focusable[0]]
  const focused = document.activeElement
  const isOnTheWay = focused !== from && focused !== dialog && dialog.contains(focused)
  if (to && isOnTheWay) return
  event.preventDefault()
  ;(to ?? dialog).focus()
}

export const focusableIn = (dialog: HTMLElement, selector = FOCUSABLE): readonly HTMLElement[] =>
  [...dialog.querySelectorAll<HTMLElement>(selector)].filter(isDrawn)

const isDrawn = (element: HTMLElement): boolean => element.checkVisibility({ visibilityProperty: true })

const canTakeFocus = (element: HTMLElement): boolean => !element.matches(':disabled') && isDrawn(element)
