module vantoro/launcher

go 1.19
