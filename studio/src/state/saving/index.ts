export * from './entryBaseline.ts';
export * from './projectFileUrl.ts';
export * from './projectFolder.ts';
export * from './readProject.ts';
export * from './saveController.ts';
export * from './saveStatus.ts';
