/** What the page reports about a right click, or a press of the menu key. */
export type MenuDetails = Readonly<{
  x: number
  y: number
  isEditable: boolean
  hasSelectedText: boolean
  link: string | null
  pictureAddress: string | null
  canUndo: boolean
  canRedo: boolean
  canCopy: boolean
  /** The word below the pointer, in a text field that is checked for spelling. */
  word: string | null
}>

type Box = Readonly<{ left: number; top: number; width: number }>

type PageElement = EventTarget &
  Readonly<{
    currentSrc: string
    spellcheck: boolean
    value?: string
    type?: string
    selectionStart: number | null
    selectionEnd: number | null
    data?: string
    clientLeft: number
    clientTop: number
    offsetWidth: number
    getBoundingClientRect(): Box
    getAttribute(name: string): string | null
    setSelectionRange(start: number, end: number): void
  }>

type Selection = Readonly<{
  toString(): string
  setBaseAndExtent(startNode: unknown, start: number, endNode: unknown, end: number): void
}>

type Frame = EventTarget & {
  readonly parent: Frame
  readonly frameElement: PageElement | null
  readonly document: object
  readonly Document: Readonly<{
    prototype: Readonly<{
      queryCommandEnabled(command: string): boolean
      caretPositionFromPoint(
        x: number,
        y: number,
      ): Readonly<{ offsetNode: PageElement; offset: number }> | null
    }>
  }>
  readonly Element: Readonly<{ prototype: Readonly<{ matches(selector: string): boolean }> }>
  getSelection(): Selection | null
  requestMenu(details: string): void
  selectMenuWord?: () => boolean
}

type Click = Event & Readonly<{ clientX: number; clientY: number }>
type Word = Readonly<{ node: PageElement; start: number; text: string }>

/**
 * Reports requests for a menu. It runs in each frame, in an isolated world, and is sent there as source text, so it
 * uses nothing from outside. A mail can shadow the members of its document and of its forms, so those are reached
 * through their prototypes.
 */
export const watchMenuRequests = (): void => {
  const frame = globalThis as unknown as Frame
  const { Document, Element } = frame
  const matches = (element: unknown, selector: string): boolean =>
    element instanceof (Element as never) && Element.prototype.matches.call(element, selector)
  const isEnabled = (command: string) => Document.prototype.queryCommandEnabled.call(frame.document, command)

  const findPlace = ({ clientX, clientY }: Click) => {
    let [x, y] = [clientX, clientY]
    for (let inner = frame; inner.frameElement; inner = inner.parent) {
      const owner = inner.frameElement
      const { left, top, width } = owner.getBoundingClientRect()
      const scale = width / owner.offsetWidth
      x = left + (owner.clientLeft + x) * scale
      y = top + (owner.clientTop + y) * scale
    }
    return { x, y }
  }

  const textOf = ({ value, data }: PageElement): string => value ?? data ?? ''

  const findWord = (field: PageElement, { clientX, clientY }: Click): Word | undefined => {
    // An address is not checked for spelling, and nothing in its field can be selected.
    if (!field.spellcheck || field.type === 'password' || field.type === 'email') return undefined
    const caret = Document.prototype.caretPositionFromPoint.call(frame.document, clientX, clientY)
    if (!caret) return undefined
    const { offsetNode: node, offset } = caret
    for (const { index, segment, isWordLike } of new Intl.Segmenter('en', { granularity: 'word' }).segment(
      textOf(node),
    )) {
      if (isWordLike && index <= offset && offset <= index + segment.length)
        return { node, start: index, text: segment }
    }
    return undefined
  }

  const readSelectedText = (clicked: PageElement): string => {
    const { type, value, selectionStart, selectionEnd } = clicked
    if (type === 'password') return ''
    if (typeof selectionStart === 'number') return value?.slice(selectionStart, selectionEnd ?? 0) ?? ''
    return frame.getSelection()?.toString() ?? ''
  }

  const describe = (event: Click): MenuDetails => {
    const path = event.composedPath() as unknown[] as PageElement[]
    const clicked = path[0] as PageElement
    const link = path.find(element => matches(element, 'a[href], area[href], svg a'))
    const isEditable = matches(clicked, ':read-write')
    const selectedText = readSelectedText(clicked)
    const word = isEditable ? findWord(clicked, event) : undefined
    frame.selectMenuWord = () => {
      if (!word || !textOf(word.node).startsWith(word.text, word.start)) return false
      const { node, start, text } = word
      const end = start + text.length
      if (node.value === undefined) frame.getSelection()?.setBaseAndExtent(node, start, node, end)
      else node.setSelectionRange(start, end)
      return true
    }
    return {
      ...findPlace(event),
      isEditable,
      hasSelectedText: selectedText.trim() !== '',
      link: link?.getAttribute('href') ?? link?.getAttribute('xlink:href') ?? null,
      pictureAddress: (matches(clicked, 'img') && clicked.currentSrc) || null,
      canUndo: isEnabled('undo'),
      canRedo: isEnabled('redo'),
      canCopy: selectedText !== '',
      word: word?.text ?? null,
    }
  }

  const request = (event: Event) => {
    // The page has a menu of its own here.
    if (event.defaultPrevented) return
    // Called first, so that the browser's menu never shows.
    event.preventDefault()
    if (event.isTrusted) frame.requestMenu(JSON.stringify(describe(event as Click)))
  }
  // Registered again for each event, so that it runs last and knows what the page's own listeners have done.
  const requestLast = () => {
    frame.removeEventListener('contextmenu', request)
    frame.addEventListener('contextmenu', request)
  }
  frame.addEventListener('contextmenu', requestLast, { capture: true })
}
