export interface TaskPowerSnapshot {
  suspended: boolean;
  /** Epoch milliseconds at which the current sleep began. */
  suspendedAt: number | null;
  totalSleepMs: number;
  /** Rises with every effective suspend and resume. */
  revision: number;
}

export interface TaskPowerRequests {
  'task-power:get-state'(): TaskPowerSnapshot;
}

export interface TaskPowerEvents {
  'task-power:state': TaskPowerSnapshot;
}
