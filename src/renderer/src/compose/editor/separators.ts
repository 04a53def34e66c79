// Deletes separator lines. To the eye, the line that a block draws above or below itself is one too. A deletion beside
// it removes only that line.

import {
  getAttribute,
  getInlineStyle,
  getLocalName,
  getParentElement,
  matchesSelector,
  removeAttribute,
  removeElement,
  setAttribute,
} from '#renderer/core/html/dom-access.ts'
import { splitDeclarations } from '#renderer/core/html/inline-style.ts'
import { parseColorWithAlpha } from '../body/css-colors.ts'

export type DeletionDirection = 'backward' | 'forward'

/** What to remove: the whole element, or only its line on that side. */
export type SeparatorHit = Readonly<{ element: Element; kind: 'element' | EdgeName }>

/** One removal, which has already been done. */
export type SeparatorEdit = Readonly<{ undo: () => void; redo: () => void }>

type EdgeName = 'top' | 'bottom'
type EdgeSide = 'Top' | 'Bottom'
type EdgeStep = 'continue' | 'stop' | SeparatorHit
/**
 * `skip` passes the node as a whole, `descend` goes on inside it from the end nearer to the caret.
 */
type ChildStep = 'skip' | 'descend' | 'stop' | SeparatorHit

/**
 * Other deletions, such as `deleteByCut`, are in neither set and get null.
 */
const BACKWARD_INPUT_TYPES = new Set([
  'deleteContentBackward',
  'deleteWordBackward',
  'deleteSoftLineBackward',
  'deleteHardLineBackward',
])
const FORWARD_INPUT_TYPES = new Set([
  'deleteContentForward',
  'deleteWordForward',
  'deleteSoftLineForward',
  'deleteHardLineForward',
])

const ATOMIC_TAGS =
  'br, img, input, textarea, select, button, iframe, video, audio, canvas, svg, object, embed, picture, meter, progress'
/**
 * Their edges stop the search whatever their display is, even for a list item styled as a block.
 */
const STRUCTURAL_TAGS = new Set(['table', 'thead', 'tbody', 'tfoot', 'tr', 'td', 'th', 'caption', 'li'])
const SEPARATOR_DISPLAYS = new Set(['block', 'flow-root'])
const PASSED_DISPLAYS = new Set(['', 'inline', 'contents'])
const UNDRAWN_BORDER_STYLES = new Set(['', 'none', 'hidden'])

/** Unlike `\S`, this also matches a no-break space. */
const RENDERED_CHAR_RE = /[^ \t\n\r\f]/

export const separatorDirectionForInputType = (inputType: string): DeletionDirection | null => {
  if (BACKWARD_INPUT_TYPES.has(inputType)) return 'backward'
  return FORWARD_INPUT_TYPES.has(inputType) ? 'forward' : null
}

/** Finds the separator that a deletion from the caret meets before anything else that can be seen. */
export const findSeparatorAtCaret = (
  editor: Element,
  caretNode: Node,
  caretOffset: number,
  direction: DeletionDirection,
): SeparatorHit | null => {
  // The loop below ends at the editor on its way up. From a caret outside it could climb past.
  if (!editor.contains(caretNode)) return null
  const isBackward = direction === 'backward'
  const getNeighbour = (node: Node) => (isBackward ? node.previousSibling : node.nextSibling)

  let container: Node | null = caretNode
  // In an element the offset counts children: backward from offset 2 the neighbour is child 1. At
  // offset 0 there is none, and null means that the edge of the container comes next.
  let neighbour = caretNode.childNodes[isBackward ? caretOffset - 1 : caretOffset] ?? null
  if (caretNode instanceof Text) {
    const { data } = caretNode
    if (RENDERED_CHAR_RE.test(isBackward ? data.slice(0, caretOffset) : data.slice(caretOffset))) return null
    container = getParentElement(caretNode)
    neighbour = getNeighbour(caretNode)
  }

  // With a neighbour the search tries to enter it, without one it leaves the container. It ends at
  // the editor's own edge, so a border of the editor is no hit.
  while (container instanceof Element && (neighbour || container !== editor)) {
    const step: EdgeStep | ChildStep = neighbour
      ? enterChild(neighbour, direction)
      : crossEdge(container, isBackward ? 'Top' : 'Bottom', container.contains(caretNode))
    if (step === 'stop') return null
    if (typeof step === 'object') return step
    // After `skip` and `continue` the search goes on beside the node just passed, with its sibling
    // or else the edge of its parent.
    const passed: Node = neighbour ?? container
    if (step === 'descend') {
      container = passed
      neighbour = isBackward ? passed.lastChild : passed.firstChild
    } else {
      container = getParentElement(passed)
      neighbour = getNeighbour(passed)
    }
  }
  return null
}

/**
 * The edit saves the place or the style when it is created, so that must come before the first
 * `redo`, which does the removal.
 */
export const removeSeparator = ({ element, kind }: SeparatorHit): SeparatorEdit => {
  const edit = kind === 'element' ? createRemoval(element) : createEdgeRemoval(element, kind)
  edit.redo()
  return edit
}

const createRemoval = (element: Element): SeparatorEdit => {
  const { parentNode, nextSibling } = element
  return {
    undo: () => {
      // `insertBefore` throws when the reference node is no longer in this parent, so the element
      // then goes to the end.
      parentNode?.insertBefore(element, nextSibling?.parentNode === parentNode ? nextSibling : null)
    },
    redo: () => removeElement(element),
  }
}

const createEdgeRemoval = (element: Element, edge: EdgeName): SeparatorEdit => {
  // Null means that there was no attribute, and undo then removes it rather than leaving an empty
  // one.
  const style = getAttribute(element, 'style')
  const side = edge === 'top' ? 'Top' : 'Bottom'
  return {
    undo: () => (style === null ? removeAttribute(element, 'style') : setAttribute(element, 'style', style)),
    redo: () => {
      setAttribute(element, 'style', withoutEdgeDeclarations(style ?? '', edge))
      // A shorthand or a style sheet may still draw the line, and a style sheet may insist on it.
      for (const priority of ['', 'important']) {
        // `border-width: 1px 0px; border-style: solid` passes the filter, and the first round
        // makes the style `none solid solid`. The computed style is read again in the second
        // round, so `important` is added only where a plain `none` has lost.
        if (hasVisibleBorder(getComputedStyle(element), side))
          getInlineStyle(element).setProperty(`border-${edge}-style`, 'none', priority)
      }
    },
  }
}

const withoutEdgeDeclarations = (style: string, edge: EdgeName): string =>
  splitDeclarations(style)
    .map(declaration => declaration.trim())
    .filter(declaration => {
      const [property = ''] = declaration.toLowerCase().split(':', 1)
      // The added hyphen lets one test cover `border-top` and `border-top-color`, but not
      // `border-style`. Kept declarations stay in their own case.
      return declaration && !`${property.trim()}-`.startsWith(`border-${edge}-`)
    })
    .join('; ')

const crossEdge = (element: Element, side: EdgeSide, holdsCaret: boolean): EdgeStep => {
  if (STRUCTURAL_TAGS.has(getLocalName(element))) return 'stop'
  const style = getComputedStyle(element)
  if (PASSED_DISPLAYS.has(style.display)) return 'continue'
  if (!SEPARATOR_DISPLAYS.has(style.display)) return 'stop'
  if (!drawsRule(style, side)) return 'continue'
  // A block with the caret or with visible content has to stay and loses just its line. An empty
  // one goes as a whole.
  if (!holdsCaret && !hasRenderedContent(element)) return { element, kind: 'element' }
  return { element, kind: side === 'Top' ? 'top' : 'bottom' }
}

const enterChild = (child: Node, direction: DeletionDirection): ChildStep => {
  if (child instanceof Text) return RENDERED_CHAR_RE.test(child.data) ? 'stop' : 'skip'
  // This comes before the next test, or a hidden `hr` would stop the search.
  if (!(child instanceof Element) || isHidden(child)) return 'skip'
  if (isRenderedByItself(child) || matchesSelector(child, '[contenteditable="false" i]')) return 'stop'
  // A child is met at its near edge, which is the bottom when going backward. Its top is tested
  // later, when the search has found nothing inside and leaves it.
  const step = crossEdge(child, direction === 'backward' ? 'Bottom' : 'Top', false)
  return step === 'continue' ? 'descend' : step
}

/** Whether a border shows as a line, and not as a part of a box. */
const drawsRule = (style: CSSStyleDeclaration, side: EdgeSide): boolean =>
  hasVisibleBorder(style, side) && !hasVisibleBorder(style, 'Left') && !hasVisibleBorder(style, 'Right')

/**
 * A colour without a parsed result counts as visible, since only an alpha of 0 rules the line out.
 */
const hasVisibleBorder = (style: CSSStyleDeclaration, side: EdgeSide | 'Left' | 'Right'): boolean =>
  !UNDRAWN_BORDER_STYLES.has(style[`border${side}Style`]) &&
  Number.parseFloat(style[`border${side}Width`]) > 0 &&
  parseColorWithAlpha(style[`border${side}Color`])?.a !== 0

/**
 * Borders of inner elements do not count, so a block around nothing but ruled empty blocks is
 * empty too.
 */
const hasRenderedContent = (element: Element): boolean =>
  [...element.childNodes].some(child => {
    if (child instanceof Text) return RENDERED_CHAR_RE.test(child.data)
    return (
      child instanceof Element && !isHidden(child) && (isRenderedByItself(child) || hasRenderedContent(child))
    )
  })

const isRenderedByItself = (element: Element): boolean => matchesSelector(element, `hr, ${ATOMIC_TAGS}`)

/**
 * A child of a hidden element reports a display of its own, so callers have to test from the
 * outside inwards.
 */
const isHidden = (element: Element): boolean => getComputedStyle(element).display === 'none'
