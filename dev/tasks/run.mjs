import { spawn } from 'node:child_process'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('../..', import.meta.url))

/** The environment for the project's programs, which come first in PATH, including its own Node. */
export const environment = {
  ...process.env,
  PATH: [join(root, 'node_modules/.bin'), process.env.PATH].join(delimiter),
}

/** Ends the task with a message for the person who started it. */
export const giveUp = sentence => {
  console.error(`\n${sentence}`)
  process.exit(1)
}

/**
 * Starts a program of the project. It ends together with the task, and a signal that ends the program also
 * ends the task.
 */
export const start = (command, args = [], options = {}) => {
  let isInterrupted = false
  const pass = signal => {
    isInterrupted = true
    child.kill(signal)
  }
  process.on('SIGTERM', pass)
  // Ctrl+C reaches every program of the terminal by itself, so the task only waits for them.
  const wait = () => {
    isInterrupted = true
  }
  process.on('SIGINT', wait)
  // The program starts after the listeners are added, so that no signal is missed.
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
      // The program can be ended by the signal before this process gets it.
      if (isInterrupted || signal === 'SIGINT' || signal === 'SIGTERM') process.exit(code ?? 1)
      resolve(code ?? 1)
    })
  })
  return { child, exitCode }
}

export const run = (command, args, options) => start(command, args, options).exitCode
