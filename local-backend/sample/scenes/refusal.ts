import type { Scene } from '../../agent/scene.ts'

/** The agent does not even take the prompt. */
const refusal: Scene = {
  name: 'refusal',
  refusal: { code: 'ask_refused', message: 'this prompt is always refused' },
}

export default refusal
