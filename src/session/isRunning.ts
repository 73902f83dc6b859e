/** The task has neither a result nor a failure yet; it may also wait for its speakers' roles. */
export const isRunning = (task: { status: number } | null) => task?.status === 0
