import { readdir } from 'node:fs/promises'
import { subjectOf } from './prompt-subject.ts'
import type { Scene } from './scene.ts'

const folder = new URL('../sample/scenes/', import.meta.url)

const importScene = async (file: string): Promise<Scene> => {
  const { default: scene }: { default: Scene } = await import(new URL(file, folder).href)
  return scene
}

/** Every file of `sample/scenes/`: a new scene needs no other line. */
export const loadScenes = async (): Promise<Scene[]> => {
  const files = (await readdir(folder)).filter(name => name.endsWith('.ts')).sort()
  return Promise.all(files.map(importScene))
}

/** "slow" is not meant by "slowly", and "question" not by "questions". */
const beginsWith = (prompt: string, name: string): boolean =>
  new RegExp(`^\\s*${RegExp.escape(name)}(?![\\p{L}\\p{N}])`, 'iu').test(prompt)

/** A marker wins, and then the longest name. Any other prompt is answered with the list of scenes. */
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
