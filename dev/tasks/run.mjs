import { spawn } from 'node:child_process'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('../..', import.meta.url))

/** Programs of the project come first, its own Node among them. */
export const environment = {
  ...process.env,
  PATH: [join(root, 'node_modules/.bin'), process.env.PATH].join(delimiter),
}

/** Ends the task with one sentence for the person who started it. */
export const giveUp = sentence => {
  console.error(`\n${sentence}`)
  process.exit(1)
}

/** Starts a program of the project. It ends with the task, and a signal that ends it ends the task too. */
export const start = (command, args = [], options = {}) => {
  let isInterrupted = false
  const pass = signal => {
    isInterrupted = true
    child.kill(signal)
  }
  process.on('SIGTERM', pass)
  // Ctrl+C reaches every program of the terminal by itself: the task only waits for them.
  const wait = () => {
    isInterrupted = true
  }
  process.on('SIGINT', wait)
  // After the listeners: a signal could come between.
  const child = spawn(command, args, {
    cwd: root,
    env: environment,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    ...options,
  })
  const exitCode = new Promise(resolve => {
    child.once('error', error => giveUp(`${command} could not be started: ${error.message}`))
    child.once('close', (code, signal) => {
      process.off('SIGTERM', pass).off('SIGINT', wait)
      // A program can die of the signal before this process hears of it.
      if (isInterrupted || signal === 'SIGINT' || signal === 'SIGTERM') process.exit(code ?? 1)
      resolve(code ?? 1)
    })
  })
  return { child, exitCode }
}

export const run = (command, args, options) => start(command, args, options).exitCode
