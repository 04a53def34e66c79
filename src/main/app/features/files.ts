import { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { programRunner } from '#platform/system/run-program.ts'
import { createImageConverter } from '../files/image-conversion.ts'
import type { Core } from './core.ts'

export const createFiles = ({ environment }: Core) => ({
  services: {
    imageConverter: createImageConverter({
      platform: process.platform,
      programs: programRunner,
      createClient: options => new VURaziClient(options),
      log: getLogger('main'),
      getBaseAddress: () => environment.getURL(''),
    }),
  },
})
