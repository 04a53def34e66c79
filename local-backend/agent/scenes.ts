import { readdir } from 'node:fs/promises'
import { subjectOf } from './prompt-subject.ts'
import type { Scene } from './scene.ts'

const folder = new URL('../sample/scenes/', import.meta.url)

const importScene = async (file: string): Promise<Scene> => {
  const { default: scene }: { default: Scene } = await import(new URL(file, folder).href)
  return scene
}

/** Loads every file of `sample/scenes/`. A new scene needs no registration. */
export const loadScenes = async (): Promise<Scene[]> => {
  const files = (await readdir(folder)).filter(name => name.endsWith('.ts')).sort()
  return Promise.all(files.map(importScene))
}

/** Compares whole words: "slowly" does not begin with "slow". */
const beginsWith = (prompt: string, name: string): boolean =>
  new RegExp(`^\\s*${RegExp.escape(name)}(?![\\p{L}\\p{N}])`, 'iu').test(prompt)

/**
 * Chooses the scene for a prompt. A marker wins over a name, and a longer name over a shorter one. Any other
 * prompt gets a list of all scenes.
 */
export const findScene = (prompt: string, scenes: readonly Scene[]): Scene => {
  const marked = scenes.find(({ markers = [] }) => markers.some(marker => prompt.includes(marker)))
  if (marked) return marked
  const [scene] = scenes
    .filter(({ name, opening = name }) => beginsWith(prompt, name) || beginsWith(prompt, opening))
    .sort((one, other) => other.name.length - one.name.length)
  return scene ?? listOf(scenes)
}

const listOf = (scenes: readonly Scene[]): Scene => ({
  name: 'list of scenes',
  play(agent) {
    const subject = subjectOf(agent)
    const about = subject ? [`you ask about “${subject}”.`] : []
    const names = scenes.map(({ name }) => `- ${name}`).join('\n')
    const list = `I know only these scenes. Begin a message with a name to play one:\n\n${names}`
    return agent.say([...about, list].join('\n\n'))
  },
})
