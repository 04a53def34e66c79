import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { Shell } from '#platform/system/shell.ts'
import { teamsAppJoinUrl } from '../../windows/window-policies.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type ShellServices = Readonly<{
  shell: Pick<Shell, 'openAddress'>
  environment: Pick<EnvProvider, 'isMac' | 'isWindows'>
}>

export const shellHandlers = ({ shell, environment }: ShellServices) => {
  // Only these systems have a program for such meetings. Elsewhere the browser joins them.
  const hasMeetingProgram = environment.isMac || environment.isWindows

  const open = async (address: string): Promise<void> => {
    // Only the web address of a meeting is converted to such an address.
    if (URL.parse(address)?.protocol === 'msteams:') throw new Error('This kind of address is not opened')
    const meeting = hasMeetingProgram ? teamsAppJoinUrl(address) : undefined
    if (!meeting) return shell.openAddress(address)
    await shell.openAddress(meeting).catch(() => shell.openAddress(address))
  }
  return { openExternal: (_window, address) => answer(() => open(address)) } satisfies HandlersOf<'shell'>
}
