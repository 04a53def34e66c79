// Files that the assistant and the application write for each other: elements such as <name>value</name>, whose values
// stand as they are. Strangers write values too, so nothing inside one ever counts as an element.

/** With its name in lower case and its value as it stands. */
export type TaggedElement = readonly [name: string, value: string]

type Tag = Readonly<{ name: string; isClosing: boolean; start: number; end: number }>

/** In their order. Any markup whose name does not begin with the prefix is text. */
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

/** Every opening tag with the next closing one of its name. */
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

/** Its own closing tag, or that of the element around it, would end the value early, so both are taken out. */
export const writeElement = (name: string, value: string, parent = name): string =>
  `<${name}>${withoutTags(value, [`</${name}>`, `</${parent}>`])}</${name}>`

/** For HTML, which can show its own closing tag as text. */
export const writeHtmlElement = (name: string, html: string): string => {
  const closingTag = new RegExp(`<(?=/${RegExp.escape(name)}>)`, 'gi')
  return `<${name}>${html.replace(closingTag, '&lt;')}</${name}>`
}

/** What is left and right of a tag can form the next one, so this looks again after each. */
const withoutTags = (value: string, tags: readonly string[]): string => {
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
