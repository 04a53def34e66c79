import type { SeededRandom } from '#tests/support/seeded-random.ts'
import type { World } from '../world.ts'
import type { Desk } from './desks.ts'
import type { Promises } from './promises.ts'

/** A simulated person who works in one mailbox until the application is killed. */
export type Person = Readonly<{ world: World; desk: Desk; promises: Promises; random: SeededRandom }>
