import type { Lifecycle } from '#platform/process/lifecycle.ts'
import type { Log } from '#shared/types/log.ts'
import { getLogger } from './logger.ts'

/** Logs how each child process of the application ended. Returns a function that stops this. */
export const installChildProcessWatch = (
  lifecycle: Pick<Lifecycle, 'on'>,
  log: Log = getLogger('main'),
): (() => void) =>
  lifecycle.on('childProcessEnded', ({ type, name, serviceName, reason, exitCode }) => {
    const line = `[ChildProcess] child_process_gone type:${type} name:${name || '-'} service_name:${serviceName || '-'} reason:${reason} exit_code:${exitCode}`
    if (reason === 'clean-exit') log.info(line)
    else log.warn(line)
  })
