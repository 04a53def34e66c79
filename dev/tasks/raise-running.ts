// Gives its arguments to the application if that runs already, which then raises its window. Ends with 1 if none runs.

import { applyUserDataOverride } from '#main/foundation/start-overrides.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { handOverToRunning } from '#platform/process/single-instance.ts'

applyUserDataOverride()
process.exitCode = (await handOverToRunning(appFacts)) ? 0 : 1
