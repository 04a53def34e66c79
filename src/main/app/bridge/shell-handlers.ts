import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { Shell } from '#platform/shell.ts'
import { teamsAppJoinUrl } from '../window-policies.ts'
import { answer } from './envelope.ts'
import type { HandlersOf } from './registrar.ts'

export type ShellServices = Readonly<{
  shell: Pick<Shell, 'openAddress'>
  environment: Pick<EnvProvider, 'isMac' | 'isWindows'>
}>

/** No system takes a longer command line. */
const MAX_ADDRESS_LENGTH = 32_000
const log = getLogger('main')

export const shellHandlers = ({ shell, environment }: ShellServices) => {
  const openMeeting = async (address: string): Promise<boolean> => {
    // There is no such application for other systems.
    const meeting = environment.isMac || environment.isWindows ? teamsAppJoinUrl(address) : undefined
    if (!meeting) return false
    return shell.openAddress(meeting).then(
      () => true,
      () => false,
    )
  }
  return {
    openExternal: (_window, address) =>
      answer(async () => {
        // A parser would drop line breaks, and what opens would not be what was read.
        if (typeof address !== 'string' || address.length > MAX_ADDRESS_LENGTH || /\p{Cc}/u.test(address)) {
          log.warn(`[Shell] Refused to open what is no address length:${String(address).length}`)
          throw new Error('invalid_args')
        }
        if (!(await openMeeting(address))) await shell.openAddress(address)
      }),
  } satisfies HandlersOf<'shell'>
}
