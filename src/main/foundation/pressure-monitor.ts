// Collects signs that the machine is slow, and not the application. The HTTP client and the boundary statistics call
// this file, so it imports nothing from this folder.

type Stamped = Readonly<{ atMs: number }>
type SlowOperation = Stamped & Readonly<{ durationMs: number }>
type CpuSample = Stamped & Readonly<{ cpuMs: number; wallMs: number }>
type ResourceSample = Stamped & Readonly<{ faults: number; switches: number; wallMs: number }>

export type PressureAssessment = Readonly<{
  /** True when local work was slow although this process hardly used the processor. */
  systemPressure: boolean
  slowDomains: readonly string[]
  slowOps: number
  localEvidence: number
  /** This figure and the next two are -1 until enough time was sampled. */
  cpuDutyPct: number
  majfltPerS: number
  involCsPerS: number
}>

const PRESSURE_WINDOW_MS = 60_000
const MIN_SAMPLED_MS = 10_000
/** The only domain that never waits for the network: many calls of the windows end at a server. */
const LOCAL_DOMAIN = 'db_rpc'
const LOCAL_EVIDENCE_MIN_MS = 1000
const MIN_LOCAL_EVIDENCE = 2
const CPU_DUTY_MAX_PCT = 20

const slowOperations = new Map<string, SlowOperation[]>()
const cpuSamples: CpuSample[] = []
const resourceSamples: ResourceSample[] = []

/** Removes old entries. Entries from the future go too, because the clock was set back. */
const _prune = (oldestFirst: Stamped[], nowMs: number): void => {
  while (Math.abs(nowMs - (oldestFirst[0]?.atMs ?? nowMs)) > PRESSURE_WINDOW_MS) oldestFirst.shift()
}

/** Records a slow operation of a domain such as "http" or "db_rpc". */
export const notePressureSlowOp = (domain: string, nowMs: number, durationMs: number): void => {
  const operations = slowOperations.get(domain) ?? []
  slowOperations.set(domain, operations)
  operations.push({ atMs: nowMs, durationMs })
  _prune(operations, nowMs)
}

/** Records how much processor time this process has used within a span of time. */
export const notePressureCpuSample = (cpuMs: number, wallMs: number, nowMs: number): void => {
  if (wallMs <= 0) return
  cpuSamples.push({ atMs: nowMs, cpuMs, wallMs })
  _prune(cpuSamples, nowMs)
}

/** Records how often this process had to wait for memory from the disk, and how often the system has interrupted it. */
export const notePressureRusageSample = (
  majfltDelta: number,
  involCsDelta: number,
  wallMs: number,
  nowMs: number,
): void => {
  if (wallMs <= 0) return
  const [faults, switches] = [Math.max(0, majfltDelta), Math.max(0, involCsDelta)]
  resourceSamples.push({ atMs: nowMs, faults, switches, wallMs })
  _prune(resourceSamples, nowMs)
}

export const assessPressure = (nowMs: number): PressureAssessment => {
  const slowDomains: string[] = []
  let slowOps = 0
  let localEvidence = 0
  for (const [domain, operations] of slowOperations) {
    _prune(operations, nowMs)
    if (operations.length === 0) continue
    slowDomains.push(domain)
    slowOps += operations.length
    if (domain === LOCAL_DOMAIN)
      localEvidence += operations.filter(({ durationMs }) => durationMs >= LOCAL_EVIDENCE_MIN_MS).length
  }

  _prune(cpuSamples, nowMs)
  _prune(resourceSamples, nowMs)
  const cpuDutyPct = Math.round(rateOf(cpuSamples, ({ cpuMs }) => cpuMs * 100))
  return {
    systemPressure: localEvidence >= MIN_LOCAL_EVIDENCE && cpuDutyPct >= 0 && cpuDutyPct < CPU_DUTY_MAX_PCT,
    slowDomains,
    slowOps,
    localEvidence,
    cpuDutyPct,
    majfltPerS: toOneDecimal(rateOf(resourceSamples, ({ faults }) => faults * 1000)),
    involCsPerS: toOneDecimal(rateOf(resourceSamples, ({ switches }) => switches * 1000)),
  }
}

/** Returns the amount per millisecond of sampled time, or -1 when that time is too short. */
const rateOf = <Sample extends Readonly<{ wallMs: number }>>(
  samples: readonly Sample[],
  amountOf: (sample: Sample) => number,
): number => {
  const sampledMs = samples.reduce((sum, { wallMs }) => sum + wallMs, 0)
  return sampledMs < MIN_SAMPLED_MS
    ? -1
    : samples.reduce((sum, sample) => sum + amountOf(sample), 0) / sampledMs
}

const toOneDecimal = (value: number): number => Math.round(value * 10) / 10

/** The classification for logs, usage events and reports. */
export const pressureClassification = ({ systemPressure }: PressureAssessment): string =>
  systemPressure ? 'system_pressure' : 'none'
