import react from '@vitejs/plugin-react';
import { build, type InlineConfig, preview } from 'vite';
import { vi } from 'vitest';

/**
 * Builds a page of the interface into a folder of `build/` and serves it. Without `page`, builds the interface itself.
 */
export async function serveInterface(folder: string, page?: string) {
  const site = {
    configFile: false,
    root: 'ui',
    logLevel: 'error' as const,
    plugins: [react()],
    build: { outDir: `../build/${folder}`, emptyOutDir: true, rolldownOptions: page ? { input: `ui/${page}` } : {} },
  } satisfies InlineConfig;
  // With Vitest's own value, this would use the slow development build of React.
  vi.stubEnv('NODE_ENV', 'production');
  await build(site);
  vi.unstubAllEnvs();
  const server = await preview({ ...site, preview: { host: '127.0.0.1', port: 0 } });
  return { address: server.resolvedUrls?.local[0] ?? '', close: () => server.close() };
}
