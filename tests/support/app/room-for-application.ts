// Each file of end-to-end tests waits here until the computer has room for its application.

import { beforeAll } from 'vitest'
import { countApplications, LONGEST_TURN_MS, waitForPlace } from '../shared-machine.ts'

beforeAll(
  () => waitForPlace(Array.from({ length: countApplications() }, (_, index) => `application-${index}`)),
  LONGEST_TURN_MS,
)
