import { execFileSync } from 'node:child_process'

/**
 * What the expression gives in a process of that time zone, which is fixed at its start. `module` is the address of
 * the module that it calls `rules`.
 */
export const runInZone = (zone: string, module: URL, expression: string): unknown => {
  const script = `import * as rules from ${JSON.stringify(module.href)}; console.log(JSON.stringify(${expression}))`
  const output = execFileSync(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, TZ: zone },
  })
  return JSON.parse(output.toString())
}
