/*
 * Answers with a Markdown summary of the prompt itself. A leading skill block is split from the
 * rest of the text, attachments are looked up in the store, and what was found is joined into
 * paragraphs, with sections left out when they have no content.
 */
import { SKILL_TAGS } from '#shared/agent/prompt-metadata.ts'
import type { PromptParts } from '../../agent/client-frames.ts'
import type { Scene } from '../../agent/scene.ts'
import { findStoredFile } from '../../mail/files.ts'
import type { UserStore } from '../../store/user-store.ts'

/**
 * `[^]` also matches line breaks, and the lazy group ends the instructions at the first closing
 * tag.
 */
const SKILL = new RegExp(`^\\s*${SKILL_TAGS[0]}"([^"]*)">([^]*?)${SKILL_TAGS[1]}([^]*)`)

/**
 * With the m flag, `^` matches at the start of every line, so "a\nb" becomes "> a\n> b".
 */
const quote = (text: string): string => text.trim().replace(/^/gm, '> ')

/** Describes an attached file as the blob store has it, which shows whether it has arrived. */
const describe = (store: UserStore, name: string | undefined, address: string): string => {
  const file = findStoredFile(store, address)
  if (!file) return `- ${name ?? address}, which I cannot read`
  return `- [${name ?? file.filename}](${address}), ${file.mimeType}, ${file.size} bytes`
}

const listAttached = (store: UserStore, parts: PromptParts): string[] =>
  parts.flatMap(part => {
    if (part.type === 'image_url') return [describe(store, undefined, part.image_url.url)]
    if (part.type === 'private_file')
      return [describe(store, part.private_file.name, part.private_file.private_storage_url)]
    return []
  })

/** Repeats what has arrived: the text, the pictures and files, and the skill to run. */
const echo: Scene = {
  name: 'echo',
  opening: SKILL_TAGS[0],
  async play({ prompt, parts, store, say }) {
    // Without a skill block, the empty list leaves `request` to fall back to the whole prompt.
    const [, skill, instructions = '', request = prompt] = SKILL.exec(prompt) ?? []
    const attached = listAttached(store, parts)
    const paragraphs = [
      'this is what I have got.',
      ...(skill ? [`The skill "${skill}":`, quote(instructions)] : []),
      'Your text:',
      quote(request),
      ...(attached.length > 0 ? ['Your pictures and files:', attached.join('\n')] : []),
    ]
    await say(paragraphs.join('\n\n'))
  },
}

export default echo
