# Ends the word processor of a conversion whose script was killed.
param([Parameter(Mandatory = $true)][string]$StatePath)

$ErrorActionPreference = 'Stop'
. (Join-Path $PSScriptRoot 'legacy_office_process.ps1')
Stop-MorvekOwnedOffice -StatePath $StatePath
