import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type DBusError, Message, sessionBus } from '@jellybrick/dbus-next'
import { afterUse } from '../after-use.ts'
import { temporaryFolder } from '../temporary-folder.ts'

type Answer = readonly [signature: string, ...values: unknown[]]
type Methods = Readonly<Record<string, (...values: never[]) => Answer | Promise<Answer>>>

/** Names no folders of services, so the bus starts no programs by itself. */
const buildConfiguration = (): string => `<busconfig>
  <type>session</type>
  <listen>unix:tmpdir=${tmpdir()}</listen>
  <auth>EXTERNAL</auth>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>`

/** Starts a private message bus, on which the test plays the services of a desktop. */
export const startPrivateBus = async () => {
  const configuration = join(temporaryFolder(), 'bus.conf')
  writeFileSync(configuration, buildConfiguration())
  // `setpriv` makes the bus end with this process, also when this one is killed. Services end with the bus.
  const command = ['dbus-daemon', `--config-file=${configuration}`, '--nofork', '--print-address']
  const daemon = spawn('setpriv', ['--pdeathsig', 'TERM', ...command], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  afterUse(() => daemon.kill())
  const [line] = await once(daemon.stdout, 'data')
  const address = String(line).trim()

  return {
    address,
    offerService: (name: string, methods?: Methods) => offerService(address, name, methods),
  }
}

/**
 * Provides a service that answers the given methods and refuses all others. A method gets the caller's name as its last
 * argument, and can refuse by throwing a `DBusError`.
 */
export const offerService = async (busAddress: string, name: string, methods: Methods = {}) => {
  const bus = sessionBus({ busAddress })
  afterUse(() => bus.disconnect())
  await once(bus, 'connect')
  bus.addMethodHandler(call => {
    const method = methods[call.member]
    if (!method) return false
    Promise.try(method, ...([...call.body, call.sender] as never[])).then(
      ([signature, ...values]) => bus.send(Message.newMethodReturn(call, signature, values)),
      (error: DBusError) => bus.send(Message.newError(call, error.type, error.message)),
    )
    return true
  })
  await bus.requestName(name)
  return {
    signal: (path: string, interfaceName: string, member: string, [signature, ...values]: Answer) =>
      bus.send(Message.newSignal(path, interfaceName, member, signature, values)),
  }
}
