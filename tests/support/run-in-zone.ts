import { execFileSync } from 'node:child_process'

/**
 * Returns the value of an expression in a process with another time zone, which can only be set at its start. The
 * expression can use the exports of `module` as `rules`.
 */
export const runInZone = (zone: string, module: URL, expression: string): unknown => {
  const script = `import * as rules from ${JSON.stringify(module.href)}; console.log(JSON.stringify(${expression}))`
  const output = execFileSync(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, TZ: zone },
  })
  return JSON.parse(output.toString())
}
