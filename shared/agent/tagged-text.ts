// Files that the assistant and the application write for each other: elements such as <name>value</name>, whose values
// stand as they are. Strangers write values too, so nothing inside one ever counts as an element.

/** An element's name in lower case, and its value as it stands. */
export type TaggedElement = readonly [name: string, value: string]

type Tag = Readonly<{ name: string; isClosing: boolean; start: number; end: number }>

/** Returns the elements in their order. Markup whose name lacks the prefix counts as text. */
export const readElements = (text: string, prefix: string): readonly TaggedElement[] => {
  const elements: TaggedElement[] = []
  let position = 0
  for (const [opening, closing] of pairTags(text, prefix)) {
    if (!closing || opening.start < position) continue
    elements.push([opening.name, text.slice(opening.end, closing.start)])
    position = closing.end
  }
  return elements
}

/** Pairs every opening tag with the next closing tag of the same name. */
const pairTags = (text: string, prefix: string): readonly (readonly [Tag, Tag | undefined])[] => {
  const tagPattern = new RegExp(`<(/?)(${RegExp.escape(prefix)}[\\w-]*)>`, 'gi')
  const tags = Array.from(
    text.matchAll(tagPattern),
    ({ 0: tag, 1: slash, 2: name = '', index }): Tag => ({
      name: name.toLowerCase(),
      isClosing: slash === '/',
      start: index,
      end: index + tag.length,
    }),
  )
  const nextClosing = new Map<string, Tag>()
  const pairs: (readonly [Tag, Tag | undefined])[] = []
  for (const tag of tags.reverse()) {
    if (tag.isClosing) nextClosing.set(tag.name, tag)
    else pairs.push([tag, nextClosing.get(tag.name)])
  }
  return pairs.reverse()
}

/**
 * Removes closing tags of the element and its parent from the value, since either would end the element
 * early.
 */
export const writeElement = (name: string, value: string, parent = name): string =>
  `<${name}>${removeTags(value, [`</${name}>`, `</${parent}>`])}</${name}>`

/** Escapes the element's closing tag inside the value: HTML can show it as text. */
export const writeHtmlElement = (name: string, html: string): string => {
  const closingTag = new RegExp(`<(?=/${RegExp.escape(name)}>)`, 'gi')
  return `<${name}>${html.replace(closingTag, '&lt;')}</${name}>`
}

/** The text around a removed tag can form another one, so the search runs again after each. */
const removeTags = (value: string, tags: readonly string[]): string => {
  const lowerCase = value.toLowerCase()
  if (!tags.some(tag => lowerCase.includes(tag))) return value
  const kept: string[] = []
  for (const character of value) {
    kept.push(character)
    if (character !== '>') continue
    const ended = tags.find(tag => kept.slice(-tag.length).join('').toLowerCase() === tag)
    if (ended) kept.length -= ended.length
  }
  return kept.join('')
}
