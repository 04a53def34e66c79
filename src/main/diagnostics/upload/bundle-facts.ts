// Describes the application and its machine for a diagnostic bundle: once as a text for people, and once as JSON.

import { cpus, freemem, release, totalmem } from 'node:os'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { toMib } from '#main/foundation/to-mib.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { BundleOptions, SizeCapRecord } from './bundle-records.ts'

export const _buildSystemInfo = (environment: EnvProvider): string => {
  const { totalMemoryMB, freeMemoryMB, cpuCount, cpuModel, cpuSpeedMHz } = describeSystem()
  return [
    `Timestamp: ${new Date().toISOString()}`,
    `App: ${environment.appName} v${environment.appVersion}`,
    `AppId: ${environment.appId}`,
    `Environment: ${environment.environmentName}`,
    `Channel: ${environment.channelName}`,
    `BuildTime: ${environment.buildDate}`,
    `Platform: ${environment.platformName}`,
    `Arch: ${environment.arch}`,
    `OS: ${environment.platform} ${release()}`,
    `Memory: ${totalMemoryMB} MB total, ${freeMemoryMB} MB free`,
    `CPU: ${cpuCount} cores (${cpuModel} @ ${cpuSpeedMHz}MHz)`,
    ...Object.entries(runtimeVersions()).map(([name, version]) => `${name}: ${version}`),
  ].join('\n')
}

export const _buildDiagnosticContext = (
  { uploadId, rendererContext, mailContext }: BundleOptions,
  sizeCap: SizeCapRecord,
  environment: EnvProvider,
): string => {
  const context = {
    timestamp: new Date().toISOString(),
    uploadId,
    sizeCap,
    app: {
      name: environment.appName,
      version: environment.appVersion,
      appId: environment.appId,
      environment: environment.environmentName,
      channel: environment.channelName,
      buildDate: environment.buildDate,
      platform: environment.platformName,
      arch: environment.arch,
    },
    process: {
      pid: process.pid,
      uptime: process.uptime(),
      memoryUsage: process.memoryUsage(),
      ...runtimeVersions(),
    },
    system: describeSystem(),
    renderer: rendererContext,
    mail: mailContext,
  }
  return JSON.stringify(context, undefined, 2)
}

const runtimeVersions = () => ({
  Node: process.versions.node,
  V8: process.versions.v8,
  Chromium: appFacts.browserVersion,
})

const describeSystem = () => {
  const cores = cpus()
  return {
    totalMemoryMB: toMib(totalmem()),
    freeMemoryMB: toMib(freemem()),
    cpuCount: cores.length,
    cpuModel: cores[0]?.model.trim() || 'unknown',
    cpuSpeedMHz: cores[0]?.speed ?? 0,
  }
}
