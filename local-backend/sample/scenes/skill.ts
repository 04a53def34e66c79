/*
 * Plays a scene that packs one Markdown text into a zip archive in memory and delivers it together
 * with a short note. The bytes go into the agent's uploads first, because the delivered content
 * refers to them only by the id that this returns.
 */
import { strToU8, zipSync } from 'fflate'
import type { Scene } from '../../agent/scene.ts'

const FILE = 'bridge-watch.skill'
/** The beginning of the application's prompt for a new skill. */
const REQUEST = 'The user wants to create a new skill'

const TEXT = `---
name: bridge-watch
display_name: Bridge watch
description: Says when the next ship needs the bridge lifted
---
Look for ships in the mail of the harbour office. Name the next one, its time and who is on duty, in one sentence.
`

/** Delivers a skill that the user can install, and a note about it. */
const skill: Scene = {
  name: 'skill',
  opening: REQUEST,
  async play(agent) {
    await agent.say('I write down how I look after the bridge, so that you can have it done again.')
    // `zipSync` takes bytes and not strings, hence `strToU8`. The key is the path inside the
    // archive, so the text unpacks into a folder of its own.
    const archive = zipSync({ 'bridge-watch/SKILL.md': strToU8(TEXT) })
    // `size` counts the bytes of the finished archive, not those of the text.
    const content = {
      id: FILE,
      filename: FILE,
      mimeType: 'application/zip',
      size: archive.length,
      uploadId: await agent.store.uploads.add(archive),
    }
    await agent.deliver([
      { path: FILE, description: 'Says when the next ship needs the bridge lifted', content },
      {
        path: 'How to use it.md',
        description: 'When the skill helps',
        content: '# Bridge watch\n\nAdd the skill, then ask me when the bridge opens next.\n',
      },
    ])
    await agent.say('Add the skill to yours, and I know from then on what you mean.')
  },
}

export default skill
