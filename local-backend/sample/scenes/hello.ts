/*
 * Plays a sandbox start by writing its progress into a session field, phase by phase, and then
 * says a long Markdown text. The phases share one growing list, which is sent again in full with
 * each report.
 */
import type { Scene } from '../../agent/scene.ts'

const PHASES = ['connect_storage', 'create_sandbox', 'load_skills', 'start_opencode', 'connect_model']
const PHASE_MS = 300

const WELCOME = `hello!

I am the **agent of the local backend**. I read no mail and think nothing, but I speak the way a real one does:

1. a sandbox starts first, step by step,
2. then the answer arrives word by word,
3. and it may hold \`code\`, lists and tables.

| You write | I answer |
| --- | --- |
| slow | a long text that you can add to or stop |
| question | a question with three choices |
| permission | a request that you allow or refuse |

> Any other message gets the list of everything that I can play.`

/** Shows a cold start of the sandbox, then answers with Markdown. */
const hello: Scene = {
  name: 'hello',
  async play(agent) {
    const phases: { id: string; status: string; started_at_ms: number; ended_at_ms?: number }[] = []
    // Sends copies of the phases, because the loop still changes the originals after they have
    // been reported.
    const report = (completed = {}) =>
      agent.setField('session_state.qev_boot', {
        ask_id: agent.askId,
        mode: 'cold',
        phases: phases.map(phase => ({ ...phase })),
        ...completed,
      })
    for (const id of PHASES) {
      const phase = { id, status: 'running', started_at_ms: Date.now() }
      phases.push(phase)
      report()
      await agent.wait(PHASE_MS)
      // This change is not reported by itself. It goes out with the next phase's report, or with
      // the final one after the loop.
      Object.assign(phase, { status: 'done', ended_at_ms: Date.now() })
    }
    report({ completed_at_ms: Date.now() })
    await agent.say(WELCOME)
  },
}

export default hello
