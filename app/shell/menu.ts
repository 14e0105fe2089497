import type { Menu } from '../host/index.ts';

export const applicationMenu: readonly Menu[] = [
  { role: 'fileMenu' },
  { role: 'editMenu' },
  {
    label: 'View',
    items: [
      { role: 'reload' },
      { role: 'forceReload' },
      { role: 'toggleDevTools' },
      'separator',
      { role: 'resetZoom' },
      { role: 'zoomIn' },
      // Keyboards differ in where the plus sign is.
      { role: 'zoomIn', accelerator: 'CommandOrControl+=', hidden: true },
      { role: 'zoomIn', accelerator: 'CommandOrControl+numadd', hidden: true },
      { role: 'zoomOut' },
      { role: 'zoomOut', accelerator: 'CommandOrControl+numsub', hidden: true },
      'separator',
      { role: 'toggleFullScreen' },
    ],
  },
  { role: 'windowMenu' },
];
