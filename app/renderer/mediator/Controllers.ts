import type { LeftMenuMediator } from './controllers/common/LeftMenuMediator.ts';
import type { MainCanvasMediator } from './controllers/common/MainCanvasMediator.ts';
import type { MainTopMenuMediator } from './controllers/common/MainTopMenuMediator.ts';
import type { TroubleMediator } from './controllers/common/TroubleMediator.ts';
import type { UpdateMediator } from './controllers/common/UpdateMediator.ts';
import type { NestMediator } from './controllers/nesting/NestMediator.ts';
import type { WatchHotFolderMediator } from './controllers/nesting/WatchHotFolderMediator.ts';

/** The controllers by name: here those of the frame; each screen adds its own in its `screen.ts`. */
export interface Controllers {
  mainTopMenuMediator: MainTopMenuMediator;
  leftMenuMediator: LeftMenuMediator;
  troubleMediator: TroubleMediator;
  nestMediator: NestMediator;
  watchHotFolderMediator: WatchHotFolderMediator;
  mainCanvasMediator: MainCanvasMediator;
  updateMediator: UpdateMediator;
}
