/*
 * Plays a scene in which a helper makes a slide deck while the main agent waits. The helper first
 * reports a fixed list of activities, then writes the slides one by one and saves each as soon as
 * it is written. A flag that only the end of the helper's work sets tells the scene whether to
 * show the finished deck or to say that the helper was stopped.
 */
import type { HelperActivity, Scene, SceneAgent, SceneHelper } from '../../agent/scene.ts'
import { renderedSlides, type SampleDeck, slideFiles } from '../slides.ts'

const STEP_MS = 900

const DECK: SampleDeck = {
  name: 'Care of the deck',
  slides: [
    ['Oak needs little', 'Oil in spring, a broom in autumn'],
    ['Before you oil', 'Close both ends, wash the planks, and wait until they are dry'],
    ['After a storm', 'Look for loose bolts, and tighten the nets'],
    ['Never', 'Salt against ice. It eats the bolts.'],
  ],
}

const NOTES = 'Care of the bridge.md'
const PATCH = `--- ${NOTES}
+++ ${NOTES}
@@ -3 +3 @@
-The deck is oak, and oak needs little: **oil in spring**, a broom in autumn.
+The deck is oak, and oak needs little: **oil in April**, a broom in October.`

/**
 * Has no `state`, so it can be reported as it is or spread with one. The shared `step` ties the
 * pending, running and completed reports together.
 */
const READING = { kind: 'tool', tool: 'read', title: NOTES, step: 'read', detail: { path: NOTES } } as const

const COMMAND = { command: 'python3 tide.py --week', description: 'Look for a dry day' }
const SHELL = {
  kind: 'tool',
  tool: 'bash',
  title: COMMAND.description,
  step: 'shell',
  detail: COMMAND,
} as const
/**
 * Each terminal report carries all lines so far and not just the new one: first "Mon 4.1 m", then
 * Monday and Tuesday, then all three.
 */
const OUTPUT = ['Mon 4.1 m', 'Tue 4.4 m', 'Wed 4.8 m']

/** What the helper reports before it writes the slides. */
const PREPARATION: readonly HelperActivity[] = [
  { kind: 'status', title: 'Thinking', step: 'plan' },
  {
    kind: 'text',
    title: 'I read the notes first, and then ask the tide program for a dry day.',
    step: 'plan',
  },
  { ...READING, state: 'pending' },
  READING,
  { ...READING, state: 'completed' },
  SHELL,
  ...OUTPUT.map((_, index) => ({
    kind: 'term' as const,
    tool: 'bash',
    title: COMMAND.command,
    step: 'shell',
    detail: { tail: OUTPUT.slice(0, index + 1).join('\n') },
  })),
  { ...SHELL, state: 'completed' },
  {
    kind: 'error',
    tool: 'webfetch',
    title: 'www.harbour.example does not answer',
    step: 'web',
    state: 'error',
  },
  {
    kind: 'diff',
    tool: 'edit',
    title: NOTES,
    step: 'edit',
    state: 'completed',
    detail: { path: NOTES, patch: PATCH },
  },
  { kind: 'deck', title: DECK.name, detail: { deck: DECK.name } },
]

/**
 * Saves after each slide instead of once at the end, so the slides written before a stop are kept.
 */
const writeSlides = async (helper: SceneHelper, save: SceneAgent['save']): Promise<void> => {
  const deck = helper.openDeck(DECK.name)
  // The index counts from zero for `writeSlide`, while the step shown to the user counts from one:
  // index 0 is "slide 1".
  for (const [index, file] of slideFiles(DECK).entries()) {
    const writing = {
      kind: 'tool',
      tool: 'write',
      title: file.path,
      step: `slide ${index + 1}`,
      detail: { path: file.path },
    } as const
    // Reported without a state before the writing and as completed after the saving, with the same
    // `step` both times.
    helper.tell(writing)
    await deck.writeSlide(index, file.content)
    save([file])
    helper.tell({ ...writing, state: 'completed' })
  }
}

/** Lets a helper write slides. The user can watch this, and can stop the helper alone. */
const subAgent: Scene = {
  name: 'sub-agent',
  async play(agent) {
    // Set to true only after the last slide. If the helper ends earlier, it stays false and the
    // deck is not rendered.
    let isDone = false
    await agent.say('I give the slides about the deck to a helper.')
    const task = {
      description: 'Make four slides about the care of the deck',
      prompt: `Read ${NOTES} and make four slides of it for the harbour office. One thought a slide.`,
      helper: 'slide-writer',
    }
    await agent.delegate(task, async helper => {
      for (const activity of PREPARATION) {
        helper.tell(activity)
        await helper.wait(STEP_MS)
      }
      await writeSlides(helper, agent.save)
      isDone = true
      return 'task_id: care-of-the-deck (to go on with this task)\n\n<task_result>\nFour slides are written. The oil has to wait for April.\n</task_result>'
    })
    if (!isDone) return agent.say('You have stopped the helper. What it has written so far stays.')
    await agent.callTool('render_slides', { deck: DECK.name }, () => renderedSlides(agent.projectId, DECK, 1))
    await agent.say('My helper has finished the slides.')
  },
}

export default subAgent
