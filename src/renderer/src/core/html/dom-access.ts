// Reads elements of foreign HTML through the prototypes, also in a frame. In such HTML `<img name=body>` hides that
// member of the document, and `<input name=style>` that of its form.

export const getParentElement = (node: Node): Element | null =>
  Reflect.get(Node.prototype, 'parentElement', node)

export const getChildren = (element: Element): Element[] => [
  ...Reflect.get(Element.prototype, 'children', element),
]

export const getChildNodes = (node: Node): Node[] => [...Reflect.get(Node.prototype, 'childNodes', node)]

export const getOwnerDocument = (node: Node): Document =>
  Reflect.get(Node.prototype, 'ownerDocument', node) ?? document

export const getLocalName = (element: Element): string => Reflect.get(Element.prototype, 'localName', element)

export const isElement = (node: Node): node is Element =>
  Reflect.get(Node.prototype, 'nodeType', node) === Node.ELEMENT_NODE

export const isHtmlElement = (element: Element): boolean =>
  Reflect.get(Element.prototype, 'namespaceURI', element) === 'http://www.w3.org/1999/xhtml'

export const getAttribute = (element: Element, name: string): string | null =>
  Element.prototype.getAttribute.call(element, name)

export const setAttribute = (element: Element, name: string, value: string): void =>
  Element.prototype.setAttribute.call(element, name, value)

export const removeAttribute = (element: Element, name: string): void =>
  Element.prototype.removeAttribute.call(element, name)

/** Some programs break the lines of their HTML within an address. Browsers leave the breaks out, too. */
export const getLinkAddress = (link: Element): string =>
  (getAttribute(link, 'href') ?? getAttribute(link, 'xlink:href') ?? '').replace(/[\t\n\r]/g, '').trim()

export const matchesSelector = (element: Element, selector: string): boolean =>
  Element.prototype.matches.call(element, selector)

export const selectAll = (root: Element, selector: string): Element[] => [
  ...Element.prototype.querySelectorAll.call(root, selector),
]

export const getInlineStyle = (element: Element): CSSStyleDeclaration =>
  Reflect.get(isHtmlElement(element) ? HTMLElement.prototype : element, 'style', element)

/** The body of a new document without a window: nothing in it loads or runs. */
export const parseInertBody = (html: string): HTMLElement => {
  const { body } = document.implementation.createHTMLDocument('')
  body.innerHTML = html
  return body
}

export const removeElement = (element: Element): void => Element.prototype.remove.call(element)

export const getDocumentPart = (parsed: Document, part: 'documentElement' | 'head' | 'body'): HTMLElement =>
  Reflect.get(Document.prototype, part, parsed)

/** The nodes below the root that `whatToShow` of `NodeFilter` names, in document order. */
export const listNodes = (root: Node, whatToShow: number): Node[] => {
  const walker = document.createTreeWalker(root, whatToShow)
  const nodes: Node[] = []
  for (let node = walker.nextNode(); node; node = walker.nextNode()) nodes.push(node)
  return nodes
}

export const listElements = (root: Node): Element[] => listNodes(root, NodeFilter.SHOW_ELEMENT) as Element[]

export const listTextNodes = (root: Node): Text[] => listNodes(root, NodeFilter.SHOW_TEXT) as Text[]

export const listAttributes = (element: Element): Attr[] => [
  ...Reflect.get(Element.prototype, 'attributes', element),
]

/** Lists the ancestors below the root, the nearest first. */
export const listAncestors = (node: Node, root: Node): Element[] => {
  const ancestors: Element[] = []
  for (let parent = getParentElement(node); parent && parent !== root; parent = getParentElement(parent)) {
    ancestors.push(parent)
  }
  return ancestors
}
