import { plainOperation } from './table.ts'

export const appTable = {
  getVersion: plainOperation<[], string>(),
} as const
