/*
 * Gathers what picture conversion, staged files and launching other programs need from the core.
 * The converter and the launcher share one program runner and the same platform value, and the
 * staged files go to the temporary folder.
 */
import { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { programRunner } from '#platform/system/run-program.ts'
import { createImageConverter } from '../files/image-conversion.ts'
import { StagedFiles } from '../files/staged-files.ts'
import type { Core } from './core.ts'

/** Creates the services that convert pictures, and that open files with other programs. */
export const createFiles = ({ config, environment, launch, shell }: Core) => {
  const { platform } = process
  return {
    services: {
      imageConverter: createImageConverter({
        platform,
        programs: programRunner,
        createClient: options => new VURaziClient(options),
        log: getLogger('main'),
        // Asked for on demand, so the converter follows a change of the endpoint.
        getBaseAddress: () => environment.getURL(''),
      }),
      stagedFiles: new StagedFiles(launch.facts.temporaryFolder),
      launching: { platform, config, shell, programs: programRunner },
    },
  }
}
