import type { Scene } from '../../agent/scene.ts'

const TASKS = [
  'Read what the harbour office has written',
  'Compare the three dates for the opening',
  'Ask the band whether they can come earlier',
  'Write the invitation',
] as const

/** Each version of the plan, with one character for the status of each task. */
const VERSIONS = ['>---', '+>--', '++x>', '++x+'] as const
const STATUS: Readonly<Record<string, string>> = {
  '-': 'pending',
  '>': 'in_progress',
  '+': 'completed',
  x: 'cancelled',
}
const VERSION_MS = 1500

/** Shows a plan that changes three times. One of its tasks is cancelled. */
const plan: Scene = {
  name: 'plan',
  async play(agent) {
    await agent.say('I plan the opening first.')
    for (const version of VERSIONS) {
      const todos = TASKS.map((content, index) => ({
        id: String(index + 1),
        content,
        status: STATUS[version.charAt(index)],
      }))
      await agent.callTool('todowrite', { todos })
      await agent.wait(VERSION_MS)
    }
    await agent.say('The invitation is written. The band plays at its usual time, so I asked nobody.')
  },
}

export default plan
