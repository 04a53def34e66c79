import { event, operation, plainOperation } from './table.ts'

/** The window that calls: its size and its life. */
export const windowTable = {
  minimize: operation<[], true>(),
  toggleMaximize: operation<[], true>(),
  close: operation<[], true>(),
  isMaximized: plainOperation<[], boolean>(),
  onMaximizeChanged: event<boolean>(),
} as const
