import type { Scene } from '../../agent/scene.ts'

/** Refuses the prompt before the turn begins. */
const refusal: Scene = {
  name: 'refusal',
  refusal: { code: 'ask_refused', message: 'this prompt is always refused' },
}

export default refusal
