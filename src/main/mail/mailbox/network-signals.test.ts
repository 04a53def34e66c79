import { expect, test } from 'vitest'
import { NetworkStateMonitor } from '../ops/network/network-gate.ts'
import { _reportOpsNetworkSignal } from './network-signals.ts'

test.each([
  [true, 'online'],
  [false, 'degraded'],
])('three 5xx that blame the provider (%s) leave the queue %s', (providerAttributed, state) => {
  const monitor = new NetworkStateMonitor()
  const queue = { reportNetSignal: monitor.report.bind(monitor) }
  for (const status of [500, 502, 503])
    _reportOpsNetworkSignal(queue, { kind: 'http5xx', status, providerAttributed })
  expect(monitor.state()).toBe(state)
})
