// Signed contributions of ranked matches. What others use is exported here.
export {};
