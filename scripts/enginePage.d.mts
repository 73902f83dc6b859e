export function serveEnginePage(): Promise<{ address: string; close: () => Promise<void> }>
