/*
 * Posts the mail rule cases to the parent thread; on the main thread `parentPort` is null and
 * nothing happens.
 */
import { parentPort } from 'node:worker_threads'
import { mailRuleCases } from './all-cases.ts'

parentPort?.postMessage(mailRuleCases)
