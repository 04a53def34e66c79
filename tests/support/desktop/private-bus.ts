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

/** Without folders of services: the bus starts nothing that the test has not started. */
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

/** A message bus of the test's own, on which it plays the services of a desktop. */
export const startPrivateBus = async () => {
  const configuration = join(temporaryFolder(), 'bus.conf')
  writeFileSync(configuration, buildConfiguration())
  // It ends with this process, also when that is killed. The services on it end with the bus.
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
 * Answers the calls of its methods and refuses all others. A method also gets the caller's name, as its last value, and
 * refuses by throwing a `DBusError`.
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
