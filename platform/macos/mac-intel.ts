/**
 * On Intel Macs, capturing the screen while the graphics card composes our windows wedges the window server until the
 * whole machine freezes. Drawing in software is slower and still records.
 */
export function needsSoftwareGpu(platform: string = process.platform, architecture: string = process.arch): boolean {
  return platform === 'darwin' && architecture === 'x64';
}
