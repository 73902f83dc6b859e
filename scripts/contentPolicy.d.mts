import type { Plugin } from 'vite'

export function contentPolicy(serviceUrl?: string): Plugin
