// Reports sleep, screen lock and battery of the machine, and how long its user has been idle.

import { EventEmitter } from 'node:events'
import { type AskProgram, askProgram } from './ask-program.ts'
import type { BusService, MessageBus } from './message-bus.ts'

/** `suspend` and `resume` always alternate, and so do the other pairs. */
export type PowerEvent = 'suspend' | 'resume' | 'lock' | 'unlock' | 'battery' | 'mains'

export type Power = Readonly<{
  on(event: PowerEvent, listener: () => void): () => void
  isOnBattery(): boolean
  /** Returns how long the user has been idle, or undefined if the system does not tell. */
  readIdleMs(): Promise<number | undefined>
  close(): void
}>

export type PowerSources = Readonly<{
  systemBus: MessageBus
  sessionBus: MessageBus
  platform?: NodeJS.Platform
  ask?: AskProgram
}>

const TICK_MS = 5000
/** A process that was paused for this long has slept, and one that runs for this long is awake. */
const SLEEP_MS = 60_000

const BATTERY: BusService = {
  destination: 'org.freedesktop.UPower',
  path: '/org/freedesktop/UPower',
  interface: 'org.freedesktop.UPower',
}
const SCREEN_SAVERS = [
  'org.freedesktop.ScreenSaver',
  'org.gnome.ScreenSaver',
  'org.cinnamon.ScreenSaver',
  'org.mate.ScreenSaver',
]

export const openPower = (sources: PowerSources): Power => {
  const { systemBus, sessionBus } = sources
  const events = new EventEmitter()
  const sleep = createSwitch(events, 'suspend', 'resume')
  const lock = createSwitch(events, 'lock', 'unlock')
  const battery = createSwitch(events, 'battery', 'mains')

  const sleepSignal = { interface: 'org.freedesktop.login1.Manager', member: 'PrepareForSleep' }
  void systemBus.onSignal(sleepSignal, isStarting => sleep.set(isStarting === true))
  for (const screenSaver of SCREEN_SAVERS)
    void sessionBus.onSignal({ interface: screenSaver, member: 'ActiveChanged' }, isActive =>
      lock.set(isActive === true),
    )
  void watchBattery(systemBus, battery.set)

  // The clock detects a sleep or its end if the system reports none. What was reported since the last tick counts once.
  let lastTick = Date.now()
  const clock = setInterval(() => {
    const now = Date.now()
    const hasSlept = now - lastTick >= SLEEP_MS && sleep.changedAt() <= lastTick
    if (hasSlept) sleep.set(true)
    if (hasSlept || now - sleep.changedAt() >= SLEEP_MS) sleep.set(false)
    lastTick = Date.now()
  }, TICK_MS).unref()

  return {
    on: (event, listener) => {
      events.on(event, listener)
      return () => void events.off(event, listener)
    },
    isOnBattery: battery.isOn,
    readIdleMs: () => readIdleMs(sources),
    close: () => {
      clearInterval(clock)
      events.removeAllListeners()
    },
  }
}

const createSwitch = (events: EventEmitter, whenOn: PowerEvent, whenOff: PowerEvent) => {
  let isOn = false
  let changedAt = 0
  return {
    isOn: () => isOn,
    changedAt: () => changedAt,
    set: (value: boolean) => {
      if (value === isOn) return
      isOn = value
      changedAt = Date.now()
      events.emit(value ? whenOn : whenOff)
    },
  }
}

const watchBattery = async (systemBus: MessageBus, set: (isOnBattery: boolean) => void): Promise<void> => {
  const read = async () => {
    const isOnBattery = await systemBus.getProperty(BATTERY, 'OnBattery').catch(() => false)
    set(isOnBattery === true)
  }
  const change = {
    interface: 'org.freedesktop.DBus.Properties',
    member: 'PropertiesChanged',
    path: BATTERY.path,
  }
  if (await systemBus.onSignal(change, () => void read())) await read()
}

const readIdleMs = async ({
  sessionBus,
  systemBus,
  platform = process.platform,
  ask = askProgram,
}: PowerSources) => {
  if (platform === 'darwin') {
    const nanoseconds = (await ask('ioreg', '-c', 'IOHIDSystem', '-d', '4')).match(
      /"HIDIdleTime" = (\d+)/,
    )?.[1]
    return nanoseconds ? Number(nanoseconds) / 1_000_000 : undefined
  }
  const monitor = {
    destination: 'org.gnome.Mutter.IdleMonitor',
    path: '/org/gnome/Mutter/IdleMonitor/Core',
    interface: 'org.gnome.Mutter.IdleMonitor',
  }
  const session = {
    destination: 'org.freedesktop.login1',
    path: '/org/freedesktop/login1/session/auto',
    interface: 'org.freedesktop.login1.Session',
  }
  try {
    return Number((await sessionBus.call({ ...monitor, member: 'GetIdletime' }))[0])
  } catch {
    // Other desktops tell this to the login manager, but only after some minutes.
    return systemBus.getProperty(session, 'IdleHint').then(
      async isIdle =>
        isIdle ? Date.now() - Number(await systemBus.getProperty(session, 'IdleSinceHint')) / 1000 : 0,
      () => undefined,
    )
  }
}
